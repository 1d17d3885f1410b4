/*
 * Draws the top of a column: its tone, its title, the number of shown cards, and the controls at
 * the right. Renaming and removing both go through useColumnChanges. ColumnTitle gets the rename
 * function directly, while removal first passes through a question if cards would be trashed with
 * the column. The header is also a grip for dragging the column, unless the column is locked.
 */
import type { ReactNode } from "react";
import { BACKLOG_COLUMN, DONE_COLUMN } from "../../../common/records/columns.js";
import { CountBadge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { Icon } from "../../kit/icon.js";
import { StatusDot } from "../../kit/status-dot.js";
import { toneFillClasses } from "../../kit/tone.js";
import { columnTone } from "../../shell/cards/column-tone.js";
import type { Column } from "../board-records.js";
import { ColumnTitle } from "./column-title.js";
import { useColumnChanges } from "./use-column-changes.js";

interface ColumnHeaderProps {
  column: Column;
  /** How many cards are shown. */
  count: number;
  /** How many cards would go to the trash with the column, including those that a search hides. */
  cardCount: number;
  /**
   * An extra control for this column. It is drawn even if the column is locked.
   */
  action?: ReactNode;
}

export function ColumnHeader({ column, count, cardCount, action }: ColumnHeaderProps) {
  const { id, title, locked } = column;
  const { rename, remove } = useColumnChanges(id);
  // The tone depends on the column's id and not on its title, so renaming a column keeps its
  // colour. The dot pulses only for the running tone.
  const tone = columnTone(id);
  // New cards go to the backlog and completed ones to Done, so these columns can't be removed.
  const mayRemove = !locked && id !== BACKLOG_COLUMN && id !== DONE_COLUMN;
  // Uses cardCount and not count, because the cards that a search hides go to the trash as well.
  // With 3 cards of which 1 is shown, the question says "Its 3 cards go to the trash".
  const askToRemove = async () => {
    const cards = cardCount === 1 ? "Its card goes" : `Its ${cardCount} cards go`;
    const question = `Delete "${title}"? ${cards} to the trash.`;
    // An empty column is removed without a question. The check for 0 comes first, so the dialog
    // isn't opened then. Otherwise the column is removed only if the user confirms.
    if (
      cardCount === 0 ||
      (await confirmDialog(question, { title: "Delete column", confirmLabel: "Delete", danger: true }))
    )
      remove();
  };
  return (
    <header
      data-drag-grip={locked ? undefined : ""}
      className="group/header relative mx-1.5 flex h-9 shrink-0 items-center gap-2 pl-1"
    >
      <span
        aria-hidden="true"
        className={classNames(
          "absolute inset-x-0 bottom-0 h-0.5 rounded-pill opacity-60",
          toneFillClasses[tone],
        )}
      />
      <StatusDot tone={tone} pulse={tone === "running"} />
      <ColumnTitle title={title} isLocked={locked} onRename={rename} />
      <CountBadge>{count}</CountBadge>
      <span className="ml-auto flex items-center">
        {action}
        {locked && (
          <span
            role="img"
            aria-label="Locked"
            title="Locked — cannot rename or delete"
            className="flex px-1.5 text-faint"
          >
            <Icon name="lock" className="size-3!" />
          </span>
        )}
        {mayRemove && (
          <Button
            type="button"
            variant="icon"
            title="Delete column"
            aria-label={`Delete column ${title}`}
            onClick={() => void askToRemove()}
            className="size-7! opacity-0 group-hover/header:opacity-100 focus-visible:opacity-100"
          >
            <Icon name="close" />
          </Button>
        )}
      </span>
    </header>
  );
}
