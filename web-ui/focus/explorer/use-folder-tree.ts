import { useState } from "react";
import { rpc } from "../../kit/rpc.js";
import { type Listing, treeRows } from "./tree-rows.js";

/** Returns the rows of the file tree, and the request for each open folder. Only reads folders that are visible. */
export function useFolderTree(sessionId: string, open: ReadonlySet<string>) {
  const [folders, setFolders] = useState<readonly string[]>([""]);
  const reads = rpc.useQueries((read) =>
    folders.map((path) => read.focus.files.listDir({ sessionId, path }, { refetchOnWindowFocus: true })),
  );
  const queries = new Map(folders.map((folder, index) => [folder, reads[index]]));
  const listings = new Map<string, Listing>();
  for (const [folder, query] of queries) if (query?.data) listings.set(folder, query.data);
  const tree = treeRows(listings, open);
  if (tree.folders.join("\0") !== folders.join("\0")) setFolders(tree.folders);
  return { rows: tree.rows, queries };
}
