/*
 * Draws the trash beside the board, as a list that takes dropped cards whether it is open or
 * collapsed. Emptying it runs in steps: ask the server which work would be affected, put that into
 * a question, and delete only after the user confirms. Each trashed card can be opened, dragged
 * out, or sent back to the backlog from its menu. The cards are read again after the trash was
 * emptied, and also after a failure.
 */
import { memo, useState } from "react";
import { listed } from "../../../common/listed.js";
import { BACKLOG_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import { CountBadge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { ContextMenu, isMenuKey, menuPoint, type Point } from "../../kit/context-menu.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { useDragHint, useOpenHint } from "../../kit/drag/drag-context.js";
import { DragItem } from "../../kit/drag/drag-item.js";
import { DragList } from "../../kit/drag/drag-list.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Icon } from "../../kit/icon.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { StatusDot } from "../../kit/status-dot.js";
import { SurfaceCard } from "../../kit/surface-card.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import { takeOutOfTrash } from "../../shell/cards/move-card.js";
import type { ListedCard } from "../../shell/cards/types.js";
import { useAge } from "../../shell/clock.js";
import { useBoard } from "../board-context.js";
import type { FactsOf } from "../card-facts.js";
import { emptyTrashQuestion } from "./empty-trash-question.js";

interface TrashColumnProps {
  /**
   * The cards that match the search. The header's badge counts these, while the "Empty" button
   * goes by cardCount.
   */
  cards: readonly ListedCard[];
  /** How many cards are in the trash, including those that a search hides. */
  cardCount: number;
  factsOf: FactsOf;
}

export const TrashColumn = memo(function TrashColumn({ cards, cardCount, factsOf }: TrashColumnProps) {
  const { slug } = useBoard();
  const [isOpen, setOpen] = useState(false);
  // True while the server checks the cards for work. The "Empty" button is disabled then, so a
  // second press can't open a second question.
  const [isLooking, setLooking] = useState(false);
  // Disables the "Empty" button through isBusy while the deletion runs.
  const empty = useAction(rpc.board.emptyTrash, {
    onDone: refreshCards,
    onFailed(error) {
      showToast(errorSentence(error, "The trash could not be emptied."), "error");
      // Read the cards again, because some of them may already be deleted.
      void refreshCards();
    },
  });
  // Nothing is deleted before the last step. A failed check becomes null instead of an error, so
  // the button is enabled again in that case too.
  const askToEmpty = async () => {
    setLooking(true);
    // If this check fails, the question says that we don't know whether work would be lost.
    const work = await server.board.trashWork.query({ slug }, longCall).catch(() => null);
    setLooking(false);
    // With 2 cards in the trash and both worked on elsewhere, nothing is left to delete, so a
    // message replaces the question. With 3 cards, the question is asked about the remaining 1. A
    // failed check has no numbers to compare and goes on to the question.
    if (work && work.elsewhere.length >= cardCount) {
      // One person may work on several of the cards, and the set makes sure that the message names
      // each owner once.
      const owners = [...new Set(work.elsewhere.map(({ owner }) => owner))];
      const whose = `These cards are worked on at another machine, by ${listed(owners)}.`;
      return showToast(`Nothing to delete. ${whose}`, "info");
    }
    const question = emptyTrashQuestion(cardCount, work);
    if (await confirmDialog(question, { title: "Empty trash", confirmLabel: "Delete", danger: true }))
      empty.run({ slug });
  };
  return (
    <DragList
      id={TRASH_COLUMN}
      kind="card"
      label="Trash"
      placesOthers={false}
      role="region"
      aria-label="Trash"
      className="flex min-h-0 w-44 shrink-0 flex-col rounded-card transition-colors [--drag-gap:0.5rem] data-over:bg-accent-soft"
    >
      <header className="flex h-9 shrink-0 items-center">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
          className="flex h-full min-w-0 flex-1 items-center gap-2 rounded-control px-2 text-left text-muted transition-colors hover:text-ink"
        >
          <Icon name="trash" />
          <span className="font-semibold">Trash</span>
          <CountBadge>{cards.length}</CountBadge>
        </button>
        <Button
          type="button"
          variant="ghost"
          size="sm"
          disabled={cardCount === 0 || isLooking || empty.isBusy}
          onClick={() => void askToEmpty()}
        >
          Empty
        </Button>
      </header>
      {isOpen ? (
        <div className="flex min-h-15 flex-1 flex-col gap-2 overflow-y-auto px-1.5 pt-2 pb-4">
          {cards.map((card) => (
            <TrashedCard key={card.id} card={card} isRunning={factsOf(card).session?.state === "running"} />
          ))}
        </div>
      ) : (
        <button
          type="button"
          // Tab skips this button, because the one in the header does the same.
          tabIndex={-1}
          onClick={() => setOpen(true)}
          className="mt-2 rounded-card border border-dashed border-hairline-strong px-2 py-4 text-center text-label text-faint"
        >
          {cards.length > 0 ? "Click to expand" : "Drag here to trash"}
        </button>
      )}
    </DragList>
  );
});

/**
 * Unlike a card in Done, this one can be dragged, which is one way to take it out of the trash.
 * The menu offers another that works without dragging.
 */
function TrashedCard({ card, isRunning }: { card: ListedCard; isRunning: boolean }) {
  const { trashedAt } = card;
  // Without a time of trashing the text is empty, and the line for it is left out.
  const age = useAge((now) => (trashedAt ? `Trashed ${ageOf(trashedAt, now)}` : ""));
  const { slug, openCard } = useBoard();
  // The card can be both opened and dragged, so it is described by both hints. aria-describedby
  // takes several ids separated by spaces.
  const hints = [useOpenHint(), useDragHint()];
  // Where the menu is open, or null if it is closed.
  const [menuAt, setMenuAt] = useState<Point | null>(null);
  const name = card.title || card.id;
  // The menu has no target to choose, so the card goes to the backlog, whichever column it was in
  // before.
  const putBack = () => void takeOutOfTrash(slug, card, BACKLOG_COLUMN);
  return (
    <DragItem id={card.id} label={name} data-card={card.id}>
      <SurfaceCard
        role="group"
        tabIndex={0}
        aria-label={name}
        aria-describedby={hints.join(" ")}
        onClick={() => openCard(card.id)}
        onKeyDown={(event) => {
          // The keyboard has no pointer position, so the menu's place is derived from the card
          // itself.
          if (isMenuKey(event)) setMenuAt(menuPoint(event.currentTarget));
          else if (event.key === "Enter") openCard(card.id);
          else return;
          // Reached only for the keys handled above. The others have returned already, so Tab and
          // scrolling keep working.
          event.preventDefault();
        }}
        onContextMenu={(event) => {
          // Keeps the browser's own context menu from opening over this one.
          event.preventDefault();
          setMenuAt({ x: event.clientX, y: event.clientY });
        }}
        className="cursor-pointer px-3 py-2 select-none"
      >
        <p title={name} className="truncate text-muted">
          {name}
        </p>
        {age && <p className="digits text-label text-faint">{age}</p>}
        {isRunning && (
          <p
            title="Its agent ends a day after the card was trashed. Move the card back to keep it."
            className="flex items-center gap-1.5 text-label text-muted"
          >
            <StatusDot tone="running" pulse />
            Running
          </p>
        )}
      </SurfaceCard>
      {menuAt && (
        <ContextMenu
          at={menuAt}
          label={name}
          items={[{ label: "Move to Backlog", onSelect: putBack }]}
          onClose={() => setMenuAt(null)}
        />
      )}
    </DragItem>
  );
}

/**
 * Takes both times in milliseconds and rounds down to the largest unit that fits: 59 minutes give
 * "59m ago", 90 minutes give "1h ago", and 50 hours give "2d ago".
 */
function ageOf(time: number, now: number): string {
  // A time slightly ahead of now, as when two clocks differ, would give negative minutes. It
  // counts as 0 and shows "0m ago".
  const minutes = Math.max(0, Math.floor((now - time) / 60_000));
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`;
}
