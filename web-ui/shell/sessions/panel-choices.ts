import { normalizeSortMode, type SessionSortMode } from "../session-order.js";
import { storedValue } from "./stored-value.js";

export const MIN_HEIGHT_PX = 80;
export const MAX_HEIGHT_PX = 600;
const USUAL_HEIGHT_PX = 240;

/** By row key: see `sessionKey`. */
export const hiddenSessions = storedValue("vintrel:activeSessionsDismissed", readKeys);
export const manualOrder = storedValue("vintrel:activeSessionsOrder", readKeys);
export const sortMode = storedValue<SessionSortMode>(
  "vintrel:activeSessionsSortMode",
  normalizeSortMode,
  String,
);
export const panelHeight = storedValue("vintrel:activeSessionsHeight", readHeight);
export const isPanelOpen = storedValue<boolean>(
  "vintrel:activeSessionsOpen",
  (text) => text !== "0",
  (isOpen) => (isOpen ? "1" : "0"),
);

export function clampHeight(height: number): number {
  return Math.min(MAX_HEIGHT_PX, Math.max(MIN_HEIGHT_PX, Math.round(height)));
}

export function readHeight(text: string | null): number {
  const height = Number.parseInt(text ?? "", 10);
  return Number.isNaN(height) ? USUAL_HEIGHT_PX : clampHeight(height);
}

export function readKeys(text: string | null): readonly string[] {
  try {
    const keys: unknown = JSON.parse(text ?? "[]");
    return Array.isArray(keys) ? keys.filter((key) => typeof key === "string") : [];
  } catch {
    return [];
  }
}
