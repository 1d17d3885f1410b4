const MINUTE_MS = 60_000;
/** Worked time is rounded up to a multiple of this. */
const LOG_STEP_MS = 5 * MINUTE_MS;
/** The longest time that is logged as one entry for a card, because Marrowby accepts no longer entries. */
export const MAX_SPAN_MS = 16 * 60 * MINUTE_MS;
/** How long ago the work is assumed to have started if the card's session no longer exists. */
const SPAN_WITHOUT_SESSION_MS = 60 * MINUTE_MS;

interface TimedCard {
  totalTimeMs?: number | null;
  /** Milliseconds since the epoch, set while the card is in progress. */
  inProgressSince?: number | null;
}

/**
 * Returns how long the card has been in progress, without the `cardTimeMsAtStart` that it already had when its session
 * started.
 */
export function cardWorkedMs(
  card: TimedCard,
  cardTimeMsAtStart: number | null | undefined,
  now: number,
): number {
  const running = card.inProgressSince ? Math.max(0, now - card.inProgressSince) : 0;
  return Math.max(0, (card.totalTimeMs ?? 0) + running - (cardTimeMsAtStart ?? 0));
}

/** Rounds the worked time up, but never beyond the whole minutes that have passed. */
export function loggableSeconds(workedMs: number, spanMs: number): number {
  const worked = (Math.ceil(workedMs / LOG_STEP_MS) * LOG_STEP_MS) / 1000;
  const span = Math.floor(spanMs / MINUTE_MS) * 60;
  return Math.max(0, Math.min(worked, span));
}

export function timeLogSpanStart(sessionStart: string | null | undefined, now: number): string {
  const start = sessionStart ? Date.parse(sessionStart) : Number.NaN;
  const from = Number.isNaN(start) ? now - SPAN_WITHOUT_SESSION_MS : Math.max(start, now - MAX_SPAN_MS);
  return new Date(from).toISOString();
}
