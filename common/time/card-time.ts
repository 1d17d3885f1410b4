const MINUTE_MS = 60_000;
/** Worked time is logged in these steps. */
const LOG_STEP_MS = 5 * MINUTE_MS;
/** Time trackers take no longer entry. */
export const MAX_SPAN_MS = 16 * 60 * MINUTE_MS;
/** Assumed for a card whose session is not known any more. */
const SPAN_WITHOUT_SESSION_MS = 60 * MINUTE_MS;

interface TimedCard {
  totalTimeMs?: number | null;
  /** Milliseconds since the epoch, while the card is in progress. */
  inProgressSince?: number | null;
}

/** How long the card was in progress since its session began. */
export function cardWorkedMs(
  card: TimedCard,
  cardTimeMsAtStart: number | null | undefined,
  now: number,
): number {
  const running = card.inProgressSince ? Math.max(0, now - card.inProgressSince) : 0;
  return Math.max(0, (card.totalTimeMs ?? 0) + running - (cardTimeMsAtStart ?? 0));
}

/** The worked time, rounded up, but never more than the whole minutes that have passed. */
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
