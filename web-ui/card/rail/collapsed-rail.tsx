import { Button } from "../../kit/button.js";

interface CollapsedRailProps {
  /** Of the cards that are not in the trash. */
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
      <Button
        type="button"
        variant="icon"
        title="Expand task list"
        aria-label="Expand task list"
        onClick={onExpand}
        className="size-7!"
      >
        ››
      </Button>
      <Button
        type="button"
        variant="icon"
        title="Back to board"
        aria-label="Back to board"
        onClick={onBack}
        className="size-7!"
      >
        ←
      </Button>
      {count > 0 && (
        <Button
          type="button"
          variant="ghost"
          size="sm"
          title={`${count} cards — click to expand`}
          onClick={onExpand}
          className="digits px-1!"
        >
          {count}
        </Button>
      )}
    </nav>
  );
}
