/*
 * Switches between the three tabs of the brain log and shows the number of removed entries on its
 * pill. Only the chosen tab is mounted.
 */
import { useState } from "react";
import { Pills } from "../../../kit/pills.js";
import { cloudRead, rpc } from "../../../kit/rpc.js";
import { BrainLogActivityTab } from "./activity-tab.js";
import { BrainLogEntriesTab } from "./entries-tab.js";
import { BrainLogRemovedTab } from "./removed-tab.js";

/**
 * The keys must match those of the pill options, because the chosen key picks the component.
 */
const tabs = { entries: BrainLogEntriesTab, activity: BrainLogActivityTab, removed: BrainLogRemovedTab };

/** Shows what is in the organization's brain, what has happened to it and what was removed. */
export default function BrainLogView() {
  const [tab, show] = useState<keyof typeof tabs>("entries");
  // Loaded whichever tab is open. Until a total is known the pill says just "Removed".
  const removed = rpc.brainLog.entries.useQuery({ status: "blocked" }, cloudRead).data?.total;
  // Switching mounts another component, so local state such as the activity tab's open detail is
  // dropped.
  const Body = tabs[tab];
  return (
    <div className="flex flex-col gap-4">
      <Pills
        label="View"
        isLabelHidden
        options={{
          entries: "In the brain",
          activity: "Activity",
          removed: removed === undefined ? "Removed" : `Removed (${removed.toLocaleString()})`,
        }}
        value={tab}
        onChange={show}
      />
      <Body />
    </div>
  );
}
