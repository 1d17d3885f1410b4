/*
 * Defines the panel's choices as stored values, each with a storage key and, where needed,
 * functions that turn the stored text into a value and back.
 */
import { normalizeSortMode, type SessionSortMode } from "../session-order.js";
import { storedHeight, storedValue } from "./stored-value.js";

/** The `sessionKey` of each session that the user has hidden. */
export const hiddenSessions = storedValue("vintrel:activeSessionsDismissed", readKeys);
export const manualOrder = storedValue("vintrel:activeSessionsOrder", readKeys);
export const sortMode = storedValue<SessionSortMode>(
  "vintrel:activeSessionsSortMode",
  normalizeSortMode,
  String,
);
export const panelHeight = storedHeight("vintrel:activeSessionsHeight", { min: 80, max: 600, usual: 240 });
export const isPanelOpen = storedValue<boolean>(
  "vintrel:activeSessionsOpen",
  (text) => text !== "0",
  (isOpen) => (isOpen ? "1" : "0"),
);

/**
 * Drops entries that aren't strings, so `["a", 1]` gives `["a"]`. Null, broken JSON or anything
 * but an array gives an empty list.
 */
export function readKeys(text: string | null): readonly string[] {
  try {
    const keys: unknown = JSON.parse(text ?? "[]");
    return Array.isArray(keys) ? keys.filter((key) => typeof key === "string") : [];
  } catch {
    return [];
  }
}
