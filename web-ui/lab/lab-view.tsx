/*
 * Switches between the list and a single blueprint by one id, and keeps the filter and the last
 * opened id here, so that they outlive the list while a blueprint is shown.
 */
import { useState } from "react";
import { rpc } from "../kit/rpc.js";
import { BlueprintList, type LibraryFilter } from "./page/blueprint-list.js";
import { BlueprintPage } from "./page/blueprint-page.js";

/** Shows the library of architecture boards, or the one that is open. */
export function LabView() {
  const [openId, setOpenId] = useState<string | null>(null);
  const [lastOpen, setLastOpen] = useState<string | null>(null);
  const [filter, setFilter] = useState<LibraryFilter>({ search: "", folder: "" });
  const cache = rpc.useUtils();
  if (openId === null) {
    return <BlueprintList filter={filter} onFilter={setFilter} lastOpen={lastOpen} onOpen={setOpenId} />;
  }
  return (
    <BlueprintPage
      key={openId}
      id={openId}
      onBack={() => {
        // Remembered before leaving, so that the list gets it as `lastOpen`.
        setLastOpen(openId);
        setOpenId(null);
        void cache.blueprint.listAll.invalidate();
      }}
    />
  );
}
