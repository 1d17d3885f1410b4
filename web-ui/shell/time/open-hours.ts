import type { MeasuredTime } from "./fit-time.js";
import type { OpenTime } from "./use-timed-card.js";

/**
 * Returns the name under which a form keeps what the user types about a card's open hours. After these hours were
 * logged, the next ones get another name.
 */
export function hoursName(cardId: string, { loggedAt }: OpenTime): string {
  return `${cardId} since ${loggedAt ?? "its start"}`;
}

/** Returns a card's measured time, as it was when the form opened. */
export function measuredTime(
  { startedAt, minutes }: OpenTime,
  now: number,
): MeasuredTime & { offered: string } {
  return { startedAt: Date.parse(startedAt), minutes, now, offered: String(minutes) };
}
