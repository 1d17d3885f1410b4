/*
 * Draws the row of buttons above the tree: one asks for a new top-level group, and a pair opens or
 * closes the groups at once by passing their ids to the shared expansion state. Without groups,
 * the pair is left out.
 */
import { Button } from "../../../kit/button.js";
import { collapseAllGroups, expandAllGroups } from "../../folder-expansion.js";
import type { Group } from "./records.js";

interface TreeToolbarProps {
  groups: readonly Group[];
  onNewGroup: () => void;
}

/** The buttons above the tree. "Expand all" and "Collapse all" also remove the stored state of deleted groups. */
export function TreeToolbar({ groups, onNewGroup }: TreeToolbarProps) {
  const ids = groups.map(({ id }) => id);
  return (
    <div className="flex shrink-0 items-center px-2 pt-2">
      <ToolbarButton title="New top-level group" onClick={onNewGroup} className="mr-auto">
        + Group
      </ToolbarButton>
      {ids.length > 0 && (
        <>
          <ToolbarButton title="Expand all groups" onClick={() => expandAllGroups(ids)}>
            Expand all
          </ToolbarButton>
          <ToolbarButton title="Collapse all groups" onClick={() => collapseAllGroups(ids)}>
            Collapse all
          </ToolbarButton>
        </>
      )}
    </div>
  );
}

/**
 * Takes `className` out of the props, otherwise the spread at the end would replace the narrow
 * padding. The other presets stand before the spread, so a caller can override them.
 */
function ToolbarButton({ className = "", ...rest }: React.ComponentProps<typeof Button>) {
  return <Button type="button" variant="ghost" size="sm" className={`px-1.5! ${className}`} {...rest} />;
}
