import { useState } from "react";
import { readStored, writeStored } from "../../stored.js";

const VIEW_KEY = "voxbury:sidebarView";

export type SidebarView = ReturnType<typeof useSidebarView>;

/**
 * Returns how the sidebar shows the projects. The search text and the open group are kept until the page is loaded
 * again.
 */
export function useSidebarView() {
  const [search, setSearch] = useState("");
  const [level, setLevel] = useState<string | null>(null);
  const [isTree, setTree] = useState(() => readStored(VIEW_KEY) === "tree");
  return {
    search,
    setSearch,
    /** The id of the group that is open in the flat view. Null at the top level. */
    level,
    setLevel,
    isTree,
    toggleTree: () => {
      setTree(!isTree);
      writeStored(VIEW_KEY, isTree ? "flat" : "tree");
    },
  };
}
