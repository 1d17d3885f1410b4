const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
/** The longest entry that trackers accept. A longer time is surely a mistake. */
const LONGEST_MINUTES = 16 * 60;

/** The measured time, for the fields that the user hasn't typed in. */
export interface MeasuredTime {
  startedAt: number;
  /** 0 if nothing was measured. */
  minutes: number;
  now: number;
}

export type TimePart = "start" | "end" | "minutes";

export interface FittedTime {
  start: number;
  end: number;
  minutes: number;
}

/** What the user has typed, and in which order. */
export type TypedParts = Partial<FittedTime> & { order: readonly TimePart[] };

/**
 * Returns start, end and duration, of which two determine the third. Keeps what the user typed last, and adjusts the
 * other values to it. With `hasBreaks`, the duration may be shorter than the span, so a duration that fits stays too.
 */
export function fitTime(measured: MeasuredTime, typed: TypedParts, hasBreaks = false): FittedTime {
  const now = wholeMinute(measured.now);
  const { start, end, minutes } = keptParts(typed, hasBreaks);
  const length = minutes ?? measured.minutes;
  if (start !== undefined && end !== undefined) {
    const until = hasBreaks ? end : nextAfter(start, end);
    return { start, end: until, minutes: minutes ?? minutesBetween(start, until) };
  }
  if (start !== undefined) {
    const most = minutesBetween(start, now);
    const isMeasured = measured.minutes > 0 && measured.minutes <= most;
    const isUpToNow = minutes === undefined && !isMeasured && most > 0 && most <= LONGEST_MINUTES;
    if (isUpToNow) return { start, end: now, minutes: most };
    return spanFrom(start, length, hasBreaks && most <= LONGEST_MINUTES ? now : 0);
  }
  const began = wholeMinute(measured.startedAt);
  const latest = end ?? now;
  const isKept = length === 0 ? end === undefined : measured.minutes > 0 && after(began, length) <= latest;
  const isAsMeasured = isKept && (hasBreaks || end === undefined);
  const from = isAsMeasured ? began : latest - length * MINUTE_MS;
  return spanFrom(from, length, hasBreaks || length === 0 ? latest : 0);
}

/** Returns the last two typed values, or all three if they fit together. */
function keptParts(typed: TypedParts, hasBreaks: boolean): Partial<FittedTime> {
  const { start = 0, end = 0, minutes = 0, order } = typed;
  const isWhole = order.length < 3 || (hasBreaks && after(start, minutes) <= end);
  const kept = isWhole ? order : order.slice(1);
  return Object.fromEntries(kept.map((part) => [part, typed[part]]));
}

/** Returns a span that ends after its duration, or at `atLeast` if that is later. */
function spanFrom(start: number, minutes: number, atLeast: number): FittedTime {
  return { start, end: Math.max(after(start, minutes), atLeast), minutes };
}

const after = (start: number, minutes: number) => start + minutes * MINUTE_MS;
const wholeMinute = (time: number) => Math.floor(time / MINUTE_MS) * MINUTE_MS;
const minutesBetween = (start: number, end: number) => Math.max(0, Math.floor((end - start) / MINUTE_MS));

/**
 * Returns the first moment from `start` on that has the time of day of `end`, because the user only typed a time of
 * day.
 */
function nextAfter(start: number, end: number): number {
  const late = (end - start) % DAY_MS;
  return start + (late < 0 ? late + DAY_MS : late);
}
