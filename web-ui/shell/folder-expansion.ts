import { useSyncExternalStore } from "react";
import { isRecord, readStored } from "./stored.js";

const KEY = "voxbury:folderExpanded";

/** By a group's id; open only when exactly true. */
export type FolderExpansion = Readonly<Record<string, unknown>>;

/** One object for every damaged or missing text: a new one at each read would make React draw without end. */
const NOTHING_OPEN: FolderExpansion = {};

let known: { text: string | null; map: FolderExpansion } = { text: null, map: NOTHING_OPEN };

/** The same object until the stored text changes. */
export function readFolderExpansion(): FolderExpansion {
  const text = readStored(KEY);
  if (text !== known.text) known = { text, map: parse(text) };
  return known.map;
}

/** Throws when the browser can't store it. */
export function writeFolderExpansion(map: FolderExpansion): void {
  localStorage.setItem(KEY, JSON.stringify(map));
  // Browsers tell only the other windows.
  window.dispatchEvent(new StorageEvent("storage", { key: KEY }));
}

export function useFolderExpansion(): FolderExpansion {
  return useSyncExternalStore(subscribe, readFolderExpansion, readFolderExpansion);
}

export function expandAllGroups(ids: readonly string[]): void {
  writeFolderExpansion(Object.fromEntries(ids.map((id) => [id, true])));
}

export function collapseAllGroups(ids: readonly string[]): void {
  writeFolderExpansion(Object.fromEntries(ids.map((id) => [id, false])));
}

function subscribe(listener: () => void): () => void {
  // A key of null: the whole storage was emptied.
  const onStorage = ({ key }: StorageEvent) => (key === KEY || key === null) && listener();
  window.addEventListener("storage", onStorage);
  return () => window.removeEventListener("storage", onStorage);
}

function parse(text: string | null): FolderExpansion {
  try {
    const value: unknown = JSON.parse(text ?? "");
    return isRecord(value) ? value : NOTHING_OPEN;
  } catch {
    return NOTHING_OPEN;
  }
}
