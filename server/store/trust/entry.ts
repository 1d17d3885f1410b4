import { digestOf } from "../../lib/digest.js";
import type { FolderTrustEntry } from "./types.js";

interface Finding extends Omit<FolderTrustEntry, "id"> {
  /** Replaces the value in the entry's id, if the shown value is incomplete or must not count. */
  identity?: string;
}

export function trustEntry({ identity, ...shown }: Finding): FolderTrustEntry {
  const id = digestOf([shown.group, shown.key, identity ?? shown.value, shown.source].join("\0"));
  return Object.freeze({ id, ...shown });
}

/** Identifies exactly this list of entries. Empty if there are none. */
export function fingerprintOf(entries: readonly FolderTrustEntry[]): string {
  return entries.length === 0 ? "" : digestOf(entries.map((entry) => entry.id).join("\n"));
}

/**
 * Removes duplicates. If the same thing is found in two checkouts of one repository, the user approves it only once.
 */
export function distinctEntries(entries: readonly FolderTrustEntry[]): FolderTrustEntry[] {
  const byId = new Map<string, FolderTrustEntry>();
  for (const entry of entries) if (!byId.has(entry.id)) byId.set(entry.id, entry);
  return [...byId.values()];
}

/** Shortens an error text of git, because it can have any length. */
export function shortReason(text: string): string {
  return text.trim().slice(0, 500);
}
