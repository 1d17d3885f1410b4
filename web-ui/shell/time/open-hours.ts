import type { MeasuredTime } from "./fit-time.js";
import type { OpenTime } from "./use-timed-card.js";

/** Names what is typed about a card's open hours. Once those are logged, the next ones get words of their own. */
export function hoursName(cardId: string, { loggedAt }: OpenTime): string {
  return `${cardId} since ${loggedAt ?? "its start"}`;
}

/** Of a card, as it was when its form opened. */
export function measuredTime(
  { startedAt, minutes }: OpenTime,
  now: number,
): MeasuredTime & { offered: string } {
  return { startedAt: Date.parse(startedAt), minutes, now, offered: String(minutes) };
}
