import { useState } from "react";
import { readStored, writeStored } from "../../stored.js";

const VIEW_KEY = "voxbury:sidebarView";

export type SidebarView = ReturnType<typeof useSidebarView>;

/** What the sidebar shows of the projects. Search and level last until the page reloads. */
export function useSidebarView() {
  const [search, setSearch] = useState("");
  const [level, setLevel] = useState<string | null>(null);
  const [isTree, setTree] = useState(() => readStored(VIEW_KEY) === "tree");
  return {
    search,
    setSearch,
    /** The group that the flat view has open; null at the top. */
    level,
    setLevel,
    isTree,
    toggleTree: () => {
      setTree(!isTree);
      writeStored(VIEW_KEY, isTree ? "flat" : "tree");
    },
  };
}
