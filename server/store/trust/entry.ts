import { digestOf } from "../../lib/digest.js";
import type { FolderTrustEntry } from "./types.js";

interface Finding extends Omit<FolderTrustEntry, "id"> {
  /** Stands for the value where the shown one is not all of it, or must not count. */
  identity?: string;
}

export function trustEntry({ identity, ...shown }: Finding): FolderTrustEntry {
  const id = digestOf([shown.group, shown.key, identity ?? shown.value, shown.source].join("\0"));
  return Object.freeze({ id, ...shown });
}

/** Stands for exactly this list; the empty text for no entries. */
export function fingerprintOf(entries: readonly FolderTrustEntry[]): string {
  return entries.length === 0 ? "" : digestOf(entries.map((entry) => entry.id).join("\n"));
}

/** The same thing found twice, as in two checkouts of one repository, is one thing to approve. */
export function distinctEntries(entries: readonly FolderTrustEntry[]): FolderTrustEntry[] {
  const byId = new Map<string, FolderTrustEntry>();
  for (const entry of entries) if (!byId.has(entry.id)) byId.set(entry.id, entry);
  return [...byId.values()];
}

/** Error texts of git are shown, but not at any length. */
export function shortReason(text: string): string {
  return text.trim().slice(0, 500);
}
