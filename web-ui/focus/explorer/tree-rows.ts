import type { RpcOutputs } from "../../kit/rpc.js";

export type Listing = RpcOutputs["focus"]["files"]["listDir"];
export type Entry = Listing["entries"][number];

export type TreeRow =
  | { kind: "entry"; entry: Entry; depth: number; isOpen: boolean }
  /** Says how many entries the listing left out. */
  | { kind: "more"; folder: string; count: number; depth: number }
  /** An open folder that has not been read yet. */
  | { kind: "unread"; folder: string; depth: number };

export function treeRowKey(row: TreeRow): string {
  return row.kind === "entry" ? row.entry.path : `${row.folder}\0${row.kind}`;
}

/** Returns the rows of the tree from top to bottom, and the folders whose listings they need. */
export function treeRows(
  listings: ReadonlyMap<string, Listing>,
  open: ReadonlySet<string>,
): { rows: TreeRow[]; folders: string[] } {
  const rows: TreeRow[] = [];
  const folders: string[] = [];
  const add = (folder: string, depth: number) => {
    folders.push(folder);
    const listing = listings.get(folder);
    if (!listing) {
      rows.push({ kind: "unread", folder, depth });
      return;
    }
    for (const entry of listing.entries) {
      const isOpen = entry.kind === "dir" && open.has(entry.path);
      rows.push({ kind: "entry", entry, depth, isOpen });
      if (isOpen) add(entry.path, depth + 1);
    }
    if (listing.truncated > 0) rows.push({ kind: "more", folder, count: listing.truncated, depth });
  };
  add("", 0);
  return { rows, folders };
}
