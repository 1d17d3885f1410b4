/*
 * Draws one column of the board: a draggable frame around a list that takes cards, with the header
 * on top, then the button for a new card, then the cards. The column's id decides the variant:
 * Done hands its cards to DoneCards, and other columns draw a BoardCard for each. Cards and counts
 * come from the parent, so a search changes what is listed but not cardCount.
 */
import { memo, type ReactNode } from "react";
import { BACKLOG_COLUMN, DONE_COLUMN, isInProgress, REVIEW_COLUMN } from "../../../common/records/columns.js";
import { DragItem } from "../../kit/drag/drag-item.js";
import { DragList } from "../../kit/drag/drag-list.js";
import type { ListedCard } from "../../shell/cards/types.js";
import type { Column } from "../board-records.js";
import type { FactsOf } from "../card-facts.js";
import { BoardCard } from "../cards/board-card.js";
import { AddCard } from "./add-card.js";
import { ColumnHeader } from "./column-header.js";
import { DoneCards } from "./done-cards.js";

interface BoardColumnProps {
  column: Column;
  /** The cards to show, in order. */
  cards: readonly ListedCard[];
  /** How many cards the column has, including those that a search hides. */
  cardCount: number;
  /**
   * Called for each card that is drawn. BoardCard gets the whole result as props, while DoneCards
   * takes only the notice and the session from it.
   */
  factsOf: FactsOf;
  /** For each waiting card, the title of the card that blocks it. */
  blockers: ReadonlyMap<string, string>;
  /**
   * Passed on to the header, which puts it before the lock or the delete button.
   */
  headerAction?: ReactNode;
}

export const BoardColumn = memo(function BoardColumn(props: BoardColumnProps) {
  const { column, cards, cardCount, factsOf, blockers, headerAction } = props;
  // A locked column can't be dragged and offers no button for a new card, but its cards are drawn
  // as usual.
  const { id, title, locked, gateType } = column;
  const isDone = id === DONE_COLUMN;
  return (
    <DragItem
      id={id}
      label={title}
      grip="marked"
      disabled={locked}
      className="flex min-h-0 w-50 max-w-md min-w-50 flex-1"
    >
      <DragList
        id={id}
        kind="card"
        label={title}
        placesOthers={false}
        role="region"
        aria-label={title}
        className="group/column flex min-h-0 min-w-0 flex-1 flex-col rounded-card transition-colors [--drag-gap:0.5rem] data-over:bg-accent-soft"
      >
        <ColumnHeader column={column} count={cards.length} cardCount={cardCount} action={headerAction} />
        {!locked && !isDone && (
          <div className="flex flex-col pt-1">
            <AddCard columnId={id} />
          </div>
        )}
        <div className="mt-0.5 flex min-h-15 flex-1 flex-col gap-2 overflow-y-auto px-1.5 pt-1.5 pb-4">
          {isDone ? (
            <DoneCards cards={cards} factsOf={factsOf} />
          ) : (
            cards.map((card) => (
              <BoardCard
                key={card.id}
                card={card}
                isAtGate={gateType === "review"}
                blocker={blockers.get(card.id)}
                {...factsOf(card)}
              />
            ))
          )}
          {cardCount === 0 && <p className="px-2 py-3 text-label text-faint">{emptyText(id)}</p>}
        </div>
      </DragList>
    </DragItem>
  );
});

/**
 * Used only if cardCount is 0. If a search hides all 5 cards of a column, the column stays blank,
 * because this text would wrongly say that it has none. A column with an id that isn't known here
 * gets the general text.
 */
function emptyText(columnId: string): string {
  if (columnId === BACKLOG_COLUMN) return "Tasks that are waiting to be started.";
  if (isInProgress(columnId)) return "Started tasks. An agent is working on each of them.";
  if (columnId === REVIEW_COLUMN) return "Finished work that is waiting for you.";
  return columnId === DONE_COLUMN ? "Completed tasks." : "No cards yet.";
}
