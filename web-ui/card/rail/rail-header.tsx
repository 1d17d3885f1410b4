/*
 * Draws the row of controls above the open task list. It holds no state of its own. Each click
 * goes to a callback of the parent, which hands the new filter state back through the props.
 */
import { Button } from "../../kit/button.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";

interface RailHeaderProps {
  isMineOnly: boolean;
  isMeKnown: boolean;
  onMineOnly: () => void;
  /**
   * True opens the sections of all columns, false closes them.
   */
  onFoldAll: (isOpen: boolean) => void;
  onCollapse: () => void;
  onBack: () => void;
}

export function RailHeader(props: RailHeaderProps) {
  const { isMineOnly, isMeKnown } = props;
  // This text is both the tooltip and, if the user is unknown, the obstacle given to the button.
  // An active filter is tested first, so the text about the unknown name needs both flags to be
  // false.
  const mineTitle = isMineOnly
    ? "Showing only your cards. Click to show everyone's"
    : isMeKnown
      ? "Show only your cards"
      : "Your name is unknown, so there is nothing to filter to";
  return (
    <div className="flex h-10 shrink-0 items-center px-1.5">
      <Button type="button" variant="ghost" size="sm" className="mr-auto px-2!" onClick={props.onBack}>
        ← Back to board
      </Button>
      <Button
        type="button"
        variant="icon"
        title={mineTitle}
        aria-label="Show only my cards"
        aria-pressed={isMineOnly}
        obstacle={isMeKnown ? null : mineTitle}
        onClick={props.onMineOnly}
        className="size-7!"
      >
        <Icon name="user" className="size-3.5" />
      </Button>
      <IconButton label="Expand all columns" size="sm" onClick={() => props.onFoldAll(true)}>
        <Icon name="angles-down" className="size-3" />
      </IconButton>
      <IconButton label="Collapse all columns" size="sm" onClick={() => props.onFoldAll(false)}>
        <Icon name="angles-up" className="size-3" />
      </IconButton>
      <IconButton label="Collapse task list" size="sm" onClick={props.onCollapse}>
        ‹‹
      </IconButton>
    </div>
  );
}
