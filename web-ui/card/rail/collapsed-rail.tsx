/*
 * Draws the narrow strip that stands in for the folded task list. It keeps no state: the parent
 * decides when it is shown, and hands in the count and both callbacks. The count is a second
 * button for expanding, and is left out at zero, so an empty or still loading list shows no
 * number.
 */
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { IconButton } from "../../kit/icon-button.js";

interface CollapsedRailProps {
  /** The number of cards that pass the rail's filter and aren't in the trash. */
  count: number;
  onExpand: () => void;
  onBack: () => void;
}

export function CollapsedRail({ count, onExpand, onBack }: CollapsedRailProps) {
  return (
    <nav
      aria-label="Tasks"
      className="flex w-9 shrink-0 flex-col items-center gap-1 border-r border-hairline bg-surface-1 py-1.5"
    >
      <IconButton label="Expand task list" size="sm" onClick={onExpand}>
        ››
      </IconButton>
      <IconButton label="Back to board" size="sm" onClick={onBack}>
        ←
      </IconButton>
      {count > 0 && (
        <Button
          type="button"
          variant="ghost"
          size="sm"
          title={`${counted(count, "card")} — click to expand`}
          onClick={onExpand}
          className="digits px-1!"
        >
          {count}
        </Button>
      )}
    </nav>
  );
}
