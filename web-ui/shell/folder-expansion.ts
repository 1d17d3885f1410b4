import { useSyncExternalStore } from "react";
import { notifyStored, onStored, readStored, recordOf, writeStored } from "./stored.js";

const KEY = "voxbury:folderExpanded";

/** Which groups are open in the sidebar's tree, by group id. A group is only open if its value is exactly true. */
export type FolderExpansion = Readonly<Record<string, unknown>>;

let known: { text: string | null; map: FolderExpansion } = { text: null, map: recordOf(null) };

/**
 * Returns the same object until the stored text changes, otherwise `useSyncExternalStore` would make React render
 * endlessly.
 */
export function readFolderExpansion(): FolderExpansion {
  const text = readStored(KEY);
  if (text !== known.text) known = { text, map: recordOf(text) };
  return known.map;
}

export function writeFolderExpansion(map: FolderExpansion): void {
  writeStored(KEY, JSON.stringify(map));
  // If the browser refuses its storage, this keeps the groups open until the page is loaded again.
  known = { text: readStored(KEY), map };
  notifyStored(KEY);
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
  return onStored(KEY, listener);
}
