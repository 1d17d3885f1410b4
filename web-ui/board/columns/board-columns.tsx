/*
 * Lays out the whole board: the columns in their order, the trash beside them and the arrows
 * between dependent cards, all inside one drag area. It sorts the shown cards into columns, counts
 * all cards per column, and hands both to the columns. A drop comes back here and either moves a
 * card through dropCard or reorders the columns. A new column order is shown at once and held
 * until the server's answer has been read again.
 */
import { memo, useMemo, useRef, useState } from "react";
import { BACKLOG_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import { DragArea } from "../../kit/drag/drag-area.js";
import { DragList } from "../../kit/drag/drag-list.js";
import { orderAfterDrop } from "../../kit/drag/drag-order.js";
import type { Drop } from "../../kit/drag/drag-store.js";
import { rpc, server } from "../../kit/rpc.js";
import type { ListedCard } from "../../shell/cards/types.js";
import { useCardsLoggingTime } from "../../shell/completion/completing.js";
import { useBoard } from "../board-context.js";
import { useMarks } from "../board-marks.js";
import type { Column, Dependency } from "../board-records.js";
import { canMoveCard, canOrderColumns, findBlockers, inOrder, placeCards } from "../board-rules.js";
import type { FactsOf } from "../card-facts.js";
import { DependencyArrows } from "../dependency-arrows.js";
import { dropCard } from "../drop-card.js";
import { BoardColumn } from "./board-column.js";
import { StartAllButton } from "./start-all-button.js";
import { TrashColumn } from "./trash-column.js";

interface BoardColumnsProps {
  columns: readonly Column[];
  /** All cards of the project. */
  cards: readonly ListedCard[];
  /** The cards that match the search and the filter. */
  shown: readonly ListedCard[];
  /** Undefined until they have been read. */
  dependencies: readonly Dependency[] | undefined;
  factsOf: FactsOf;
}

/** The id of the list that contains the columns. No column can have this id. */
const ALL_COLUMNS = "all columns";
/**
 * One shared array, because a new one on each render would make the memo for the blockers run
 * again every time.
 */
const NO_DEPENDENCIES: readonly Dependency[] = [];
/**
 * Created once, so that the memoized BoardColumn gets the same element each time and isn't drawn
 * again because of it.
 */
const START_ALL = <StartAllButton />;

export const BoardColumns = memo(function BoardColumns(props: BoardColumnsProps) {
  const { cards, shown, dependencies = NO_DEPENDENCIES, factsOf } = props;
  const { slug } = useBoard();
  const board = useRef<HTMLDivElement>(null);
  const [columns, orderColumns] = useColumnOrder(slug, props.columns);
  const isLinking = useMarks(({ source }) => source !== null);
  const completing = useCardsLoggingTime();
  // Yields a function from a column's id to its shown cards. The cards that are logging time also
  // affect the placement, so a change in them sorts the cards again.
  const shownIn = useMemo(
    () => placeCards(shown, columns, new Set(completing)),
    [shown, columns, completing],
  );
  const blockers = useMemo(() => findBlockers(dependencies, shown), [dependencies, shown]);
  // Counts all cards, not only the shown ones, by the column they are stored in. Three cards in
  // columns a, a and b give 2 for a, 1 for b and 0 for any other id.
  const countIn = useMemo(() => {
    const counts = new Map<string, number>();
    for (const { columnId } of cards) counts.set(columnId, (counts.get(columnId) ?? 0) + 1);
    return (columnId: string) => counts.get(columnId) ?? 0;
  }, [cards]);

  // Cards and columns share this drag area, so the kind of the drop tells them apart. dropCard
  // gets all cards, including those that a search hides.
  const onDrop = (drop: Drop) => {
    if (drop.kind === "card") dropCard(slug, cards, drop);
    else
      orderColumns(
        orderAfterDrop(
          columns.map(({ id }) => id),
          drop.id,
          drop,
        ),
      );
  };
  // Only the move of a known card into a column or the trash is checked here. A dragged column is
  // let through, and its new order is checked by canOrderColumns after the drop.
  const canDrop = (id: string, list: string) => {
    const card = list === ALL_COLUMNS ? undefined : cards.find((other) => other.id === id);
    return !card || canMoveCard(columns, card.columnId, list);
  };
  return (
    <DragArea onDrop={onDrop} canDrop={canDrop}>
      <div
        data-linking={isLinking ? "" : undefined}
        className="group/board min-h-0 flex-1 overflow-x-auto overflow-y-hidden px-2.5"
      >
        <div ref={board} className="relative flex h-full gap-1.5">
          <DragList
            id={ALL_COLUMNS}
            kind="column"
            label="Board"
            axis="horizontal"
            className="flex flex-1 gap-1.5 [--drag-gap:0.375rem]"
          >
            {columns.map((column) => (
              <BoardColumn
                key={column.id}
                column={column}
                cards={shownIn(column.id)}
                cardCount={countIn(column.id)}
                factsOf={factsOf}
                blockers={blockers}
                headerAction={
                  column.id === BACKLOG_COLUMN && shownIn(column.id).length > 0 ? START_ALL : undefined
                }
              />
            ))}
          </DragList>
          <div className="my-2 w-px shrink-0 bg-hairline" />
          <TrashColumn cards={shownIn(TRASH_COLUMN)} cardCount={countIn(TRASH_COLUMN)} factsOf={factsOf} />
          <DependencyArrows board={board} dependencies={dependencies} />
        </div>
      </div>
    </DragArea>
  );
});

/**
 * Returns the ordered columns and a function that reorders them. A moved column stays in its new position while the
 * change is saved and the board is read again.
 */
function useColumnOrder(slug: string, read: readonly Column[]) {
  const cache = rpc.useUtils();
  // The order that the user has just made, as column ids, or null if the order that was read
  // applies.
  const [wanted, setWanted] = useState<readonly string[] | null>(null);
  // With the columns a, b, c and wanted as c, a, b, the positions are 1, 2 and 0, so c comes
  // first. A column that isn't in wanted gets -1 and stands before the others until wanted is
  // cleared.
  const columns = useMemo(() => {
    const ordered = inOrder(read);
    return wanted ? ordered.sort((a, b) => wanted.indexOf(a.id) - wanted.indexOf(b.id)) : ordered;
  }, [read, wanted]);
  // The steps must stay in this order: show the new order, save it, read the columns again, and
  // only then drop the local order.
  const order = async (ids: string[]) => {
    // Compares with the order on the screen, which may itself still be waiting to be saved.
    if (!canOrderColumns(columns, ids)) return;
    setWanted(ids);
    // If this fails, the columns just return to their old order.
    await server.board.reorderColumns.mutate({ slug, columnIds: ids }).catch(() => {});
    // Waits for the columns to be read again. If wanted were cleared earlier, the columns would
    // jump back to the old order for a moment.
    await cache.board.getColumns.invalidate({ slug });
    // Compares the arrays by identity. If the user has moved another column in the meantime,
    // wanted holds a newer array, and this older call must leave it in place.
    setWanted((last) => (last === ids ? null : last));
  };
  return [columns, (ids: string[]) => void order(ids)] as const;
}
