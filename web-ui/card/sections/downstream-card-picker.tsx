import { useId, useState } from "react";
import { Button } from "../../kit/button.js";
import { Input } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { moveBetweenRows } from "../../kit/move-between-rows.js";
import { useAllCards } from "../../shell/cards/card-lists.js";
import type { CardSectionProps } from "../card-props.js";
import { downstreamCandidates } from "./dependency-rows.js";

const SEARCH = "Search cards by title…";

export interface DownstreamCardPickerProps extends CardSectionProps {
  /** Cards that wait for this one already. */
  existingIds: readonly string[];
  onCancel: () => void;
  onConfirm: (cardId: string) => void;
}

/** Chooses a card that is to wait for this one. */
export function DownstreamCardPicker(props: DownstreamCardPickerProps) {
  const { slug, cardId, existingIds, onCancel, onConfirm } = props;
  const [search, setSearch] = useState("");
  const listId = useId();
  const { cards, failure } = useAllCards(slug);
  const offered = cards && downstreamCandidates(cards, cardId, existingIds, search);
  return (
    <Modal
      open
      closesBeside
      title="Pick a card that this one blocks"
      onClose={onCancel}
      footer={
        <Button type="button" size="sm" onClick={onCancel}>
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
        <ul id={listId} className="min-h-0 flex-1 overflow-y-auto">
          {offered?.map(({ id, title, columnId }) => (
            <li key={id}>
              <button
                type="button"
                data-row=""
                title={title}
                onClick={() => onConfirm(id)}
                className="focus-inset block w-full rounded-control px-2.5 py-1.5 text-left transition-colors hover:bg-surface-2 focus:bg-surface-2"
              >
                <span className="block truncate">{title}</span>
                <span className="block truncate text-label text-faint">{`${columnId} · #${id}`}</span>
              </button>
            </li>
          ))}
          {!offered?.length && (
            <li className="px-2.5 py-1.5 text-muted">
              {!offered
                ? (failure ?? "Loading…")
                : search.trim()
                  ? "No matches."
                  : "No other cards available."}
            </li>
          )}
        </ul>
      </div>
    </Modal>
  );
}
