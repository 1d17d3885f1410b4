/*
 * Works out what the dependency section shows, without any state or requests. `dependencyRows`
 * splits a project's dependencies into the two lists of one card, `dependencyTone` picks the
 * colour of a row's dot, and `downstreamCandidates` filters the cards for the picker.
 */
import { DONE_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import type { Tone } from "../../kit/tone.js";
import type { ListedCard } from "../../shell/cards/types.js";

type Dependency = RpcOutputs["board"]["getDependencies"][number];
type NamedCard = Pick<ListedCard, "id" | "title" | "columnId">;

/** The other card of a dependency. */
export interface DependencyRow {
  id: string;
  /** The card's title, or its id if it is no longer on the board. */
  title: string;
  /**
   * The id of the card's column, or empty if the card is not in the list.
   */
  column: string;
}

export interface CardDependencyRows {
  blockedBy: DependencyRow[];
  blocks: DependencyRow[];
}

export function dependencyRows(
  dependencies: readonly Dependency[],
  cards: readonly NamedCard[],
  cardId: string,
): CardDependencyRows {
  const byId = new Map(cards.map((card) => [card.id, card]));
  // A card missing from the list still gets a row, so its dependency stays visible and can be
  // removed.
  const row = (id: string) => {
    const card = byId.get(id);
    return { id, title: card?.title ?? id, column: card?.columnId ?? "" };
  };
  return {
    blockedBy: dependencies.filter(({ to }) => to === cardId).map(({ from }) => row(from)),
    blocks: dependencies.filter(({ from }) => from === cardId).map(({ to }) => row(to)),
  };
}

/**
 * The order of the checks decides. Done wins over a session, but a session wins over review and
 * trash: "review" with a session gives "running", without one "review".
 */
export function dependencyTone(column: string, hasSession: boolean): Tone {
  if (column === DONE_COLUMN) return "done";
  if (column === "in-progress" || column === "in_progress" || hasSession) return "running";
  if (column === "review") return "review";
  return column === TRASH_COLUMN ? "blocked" : "neutral";
}

/** Returns the cards that could be made to wait for this one. */
export function downstreamCandidates<Card extends NamedCard>(
  cards: readonly Card[],
  cardId: string,
  existingIds: readonly string[],
  search: string,
): Card[] {
  // A blank search becomes an empty text, which every title includes, so it filters nothing out.
  const words = search.trim().toLowerCase();
  return cards.filter(
    ({ id, title, columnId }) =>
      id !== cardId &&
      columnId !== TRASH_COLUMN &&
      !existingIds.includes(id) &&
      title.toLowerCase().includes(words),
  );
}
