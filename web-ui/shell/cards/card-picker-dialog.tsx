import { useId, useState } from "react";
import { Button } from "../../kit/button.js";
import { Input } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { moveBetweenRows } from "../../kit/move-between-rows.js";
import { useAllCards } from "./card-lists.js";
import type { ListedCard } from "./types.js";

const SEARCH = "Search cards by title…";

interface CardPickerDialogProps {
  slug: string;
  title: string;
  /** Says what happens when the user picks a card. */
  hint?: string;
  /** Returns the cards to offer for a search. Undefined while they aren't known yet. */
  offer: (cards: readonly ListedCard[], search: string) => readonly ListedCard[] | undefined;
  /** Shown if there is no card to pick. */
  emptyText: string;
  isBusy?: boolean;
  closesBeside?: boolean;
  onPick: (cardId: string) => void;
  onCancel: () => void;
}

/** Lets the user pick one of a board's cards. */
export function CardPickerDialog(props: CardPickerDialogProps) {
  const { slug, title, hint, offer, emptyText, isBusy, closesBeside, onPick, onCancel } = props;
  const [search, setSearch] = useState("");
  const listId = useId();
  const { cards, failure } = useAllCards(slug);
  const offered = cards && offer(cards, search);
  return (
    <Modal
      open
      closesBeside={closesBeside}
      title={title}
      onClose={onCancel}
      footer={
        <Button type="button" variant="ghost" size="sm" onClick={onCancel}>
          Cancel
        </Button>
      }
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the arrow keys move between the rows inside. */}
      <div onKeyDown={moveBetweenRows} className="flex h-80 max-h-[50vh] flex-col gap-2">
        <Input
          type="search"
          autoFocus
          value={search}
          placeholder={SEARCH}
          aria-label={SEARCH}
          aria-controls={listId}
          onChange={(event) => setSearch(event.target.value)}
          className="shrink-0"
        />
        {hint && <p className="shrink-0 text-label text-muted">{hint}</p>}
        <ul id={listId} className="min-h-0 flex-1 overflow-y-auto">
          {offered?.map((card) => (
            <li key={card.id}>
              <button
                type="button"
                data-row=""
                disabled={isBusy}
                title={card.title}
                onClick={() => onPick(card.id)}
                className="focus-inset block w-full rounded-control px-2.5 py-1.5 text-left transition-colors hover:bg-surface-2 focus:bg-surface-2 disabled:opacity-50"
              >
                <span className="block truncate">{card.title}</span>
                <span className="block truncate text-label text-faint">{`${card.columnId} · #${card.id}`}</span>
              </button>
            </li>
          ))}
          {!offered?.length && (
            <li className="px-2.5 py-1.5 text-muted">
              {offered ? (search.trim() ? "No matches." : emptyText) : (failure ?? "Loading…")}
            </li>
          )}
        </ul>
      </div>
    </Modal>
  );
}
