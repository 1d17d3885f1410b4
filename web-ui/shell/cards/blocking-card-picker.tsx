/*
 * Connects the general card picker to the board's dependencies. It reads them, lets
 * `blockersToOffer` select the candidates, and stores the picked card as a blocker of `cardId`.
 * Until the dependencies have been read, `offer` returns undefined instead of a list, because
 * cards that already block this one couldn't be left out yet. A stored dependency invalidates the
 * cached ones, so that they are read again.
 */
import { TRASH_COLUMN } from "../../../common/records/columns.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { CardPickerDialog } from "./card-picker-dialog.js";
import type { ListedCard } from "./types.js";

export interface BlockingCardPickerProps {
  slug: string;
  cardId: string;
  onClose: () => void;
}

/** Lets the user select a card that must be done before this one starts. */
export function BlockingCardPicker({ slug, cardId, onClose }: BlockingCardPickerProps) {
  const cache = rpc.useUtils();
  const dependencies = rpc.board.getDependencies.useQuery({ slug }).data;
  const add = useAction(rpc.board.addDependency, {
    onDone: () => cache.board.getDependencies.invalidate(),
  });
  return (
    <CardPickerDialog
      slug={slug}
      title="Pick a card that blocks this one"
      hint="As soon as that card is done, this one starts by itself."
      offer={(cards, search) => dependencies && blockersToOffer(cards, dependencies, cardId, search)}
      emptyText="No other cards available to block by."
      isBusy={add.isBusy}
      onPick={(blockerId) => add.run({ slug, fromCardId: blockerId, toCardId: cardId }, onClose)}
      onCancel={onClose}
    />
  );
}

export function blockersToOffer<Card extends Pick<ListedCard, "id" | "title" | "columnId">>(
  cards: readonly Card[],
  dependencies: RpcOutputs["board"]["getDependencies"],
  cardId: string,
  search: string,
): Card[] {
  // An empty search matches all titles, so it narrows nothing.
  const wanted = search.trim().toLowerCase();
  // A dependency leads from the blocker to the blocked card. With `cardId` "c", the entry from "a"
  // to "c" puts "a" into this set, so "a" isn't offered a second time.
  const blocking = new Set(dependencies.filter(({ to }) => to === cardId).map(({ from }) => from));
  return cards.filter(
    ({ id, title, columnId }) =>
      id !== cardId &&
      columnId !== TRASH_COLUMN &&
      !blocking.has(id) &&
      (title.toLowerCase().includes(wanted) || id.toLowerCase().includes(wanted)),
  );
}
