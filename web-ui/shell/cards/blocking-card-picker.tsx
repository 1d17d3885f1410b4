import { useId, useState } from "react";
import { TRASH_COLUMN } from "../../../common/records/columns.js";
import { Button } from "../../kit/button.js";
import { Input } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { moveBetweenRows } from "../../kit/move-between-rows.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { useAllCards } from "./card-lists.js";
import type { ListedCard } from "./types.js";

export interface BlockingCardPickerProps {
  slug: string;
  cardId: string;
  onPicked: () => void;
  onCancel: () => void;
}

/** Makes a card wait for another one. */
export function BlockingCardPicker({ slug, cardId, onPicked, onCancel }: BlockingCardPickerProps) {
  const [search, setSearch] = useState("");
  const listId = useId();
  const cache = rpc.useUtils();
  const { cards, failure } = useAllCards(slug);
  const dependencies = rpc.board.getDependencies.useQuery({ slug }).data;
  const add = useAction(rpc.board.addDependency, {
    onDone: () => cache.board.getDependencies.invalidate(),
  });
  const offered = cards && dependencies && blockersToOffer(cards, dependencies, cardId, search);
  return (
    <Modal
      open
      title="Pick a card that blocks this one"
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
          placeholder="Search cards by title…"
          aria-label="Search cards by title…"
          aria-controls={listId}
          onChange={(event) => setSearch(event.target.value)}
          className="shrink-0"
        />
        <ul id={listId} className="min-h-0 flex-1 overflow-y-auto">
          {offered?.map((card) => (
            <li key={card.id}>
              <button
                type="button"
                data-row=""
                disabled={add.isBusy}
                title={card.title}
                onClick={() => add.run({ slug, fromCardId: card.id, toCardId: cardId }, onPicked)}
                className="focus-inset block w-full rounded-control px-2.5 py-1.5 text-left transition-colors hover:bg-surface-2 focus:bg-surface-2 disabled:opacity-50"
              >
                <span className="block truncate">{card.title}</span>
                <span className="block truncate text-label text-faint">{`${card.columnId} · #${card.id}`}</span>
              </button>
            </li>
          ))}
          {!offered?.length && (
            <li className="px-2.5 py-1.5 text-muted">{emptyText(!offered, search, failure)}</li>
          )}
        </ul>
      </div>
    </Modal>
  );
}

function emptyText(isLoading: boolean, search: string, failure: string | null): string {
  if (isLoading) return failure ?? "Loading…";
  return search.trim() ? "No matches." : "No other cards available to block by.";
}

export function blockersToOffer<Card extends Pick<ListedCard, "id" | "title" | "columnId">>(
  cards: readonly Card[],
  dependencies: RpcOutputs["board"]["getDependencies"],
  cardId: string,
  search: string,
): Card[] {
  const wanted = search.trim().toLowerCase();
  const blocking = new Set(dependencies.filter(({ to }) => to === cardId).map(({ from }) => from));
  return cards.filter(
    ({ id, title, columnId }) =>
      id !== cardId &&
      columnId !== TRASH_COLUMN &&
      !blocking.has(id) &&
      (title.toLowerCase().includes(wanted) || id.toLowerCase().includes(wanted)),
  );
}
