import type { OpenTime } from "./use-timed-card.js";

/** Where the words about a card's open hours wait. Once those are logged, the next ones get words of their own. */
export function wordsPlace(cardId: string, { loggedAt }: OpenTime): string {
  return `time of ${cardId} since ${loggedAt ?? "its start"} `;
}
