/*
 * Renders the actions for a checklist of scope items. The selection lives in the parent, which
 * passes only its size. That number enables the buttons and appears in their labels, and the
 * callbacks leave it to the parent to know which items are meant.
 */
import type { ReactNode } from "react";
import type { ScopeMilestone } from "../../../common/records/scope.js";
import { Button } from "../../kit/button.js";
import { optionsOf, Select } from "../../kit/select.js";

interface ReviewToolbarProps {
  /**
   * Without a milestone, adding an item is disabled and the move menu has only its placeholder.
   */
  milestones: readonly ScopeMilestone[];
  /** How many items are selected. */
  chosen: number;
  onAdd: () => void;
  onMerge: () => void;
  onDelete: () => void;
  /**
   * Gets the id of a listed milestone and is not called for the placeholder, whose value is empty.
   */
  onMove: (milestoneId: string) => void;
  /** The buttons that save or discard the review. */
  children: ReactNode;
}

/** Stays visible while the user scrolls through a long checklist. */
export function ReviewToolbar(props: ReviewToolbarProps) {
  const { milestones, chosen, onAdd, onMerge, onDelete, onMove, children } = props;
  // Merging needs at least two items, while deleting and moving need one. The menu's value is
  // fixed to the placeholder, so it works like a button: it returns to "Move to…" after each
  // choice, and the same milestone can be picked again for other items.
  return (
    <div
      role="toolbar"
      aria-label="Review"
      className="sticky top-0 z-10 flex flex-wrap items-center gap-2 rounded-card border border-hairline bg-surface-1 px-3 py-2 shadow-card"
    >
      <Button type="button" size="sm" disabled={milestones.length === 0} onClick={onAdd}>
        + Add item
      </Button>
      <Button type="button" size="sm" disabled={chosen < 2} onClick={onMerge}>
        Merge ({chosen})
      </Button>
      <Button type="button" size="sm" disabled={chosen === 0} onClick={onDelete}>
        Delete ({chosen})
      </Button>
      <div className="w-44">
        <Select
          aria-label="Move the selected items to a milestone"
          className="h-7! text-label"
          value=""
          disabled={chosen === 0}
          onChange={({ target }) => target.value && onMove(target.value)}
        >
          <option value="">Move to…</option>
          {optionsOf(milestones.map(({ id, name }) => ({ value: id, label: name })))}
        </Select>
      </div>
      <span className="digits text-label text-muted">{chosen} selected</span>
      <span className="ml-auto flex items-center gap-2">{children}</span>
    </div>
  );
}
