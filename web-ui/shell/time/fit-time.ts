const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
/** Trackers take no longer entry, so nobody means one. */
const LONGEST_MINUTES = 16 * 60;

/** What was measured, for the fields that nobody has typed into. */
export interface MeasuredTime {
  startedAt: number;
  /** 0 where nothing was measured. */
  minutes: number;
  now: number;
}

export type TimePart = "start" | "end" | "minutes";

export interface FittedTime {
  start: number;
  end: number;
  minutes: number;
}

/** What somebody has typed, and in which order. */
export type TypedParts = Partial<FittedTime> & { order: readonly TimePart[] };

/**
 * Start, end and duration, of which two say the third. What was typed last stays, and what nobody typed follows.
 * "hasBreaks": the duration may be shorter than the span, so one that fits stays, too.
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

/** Two of them, or all three where they go together. */
function keptParts(typed: TypedParts, hasBreaks: boolean): Partial<FittedTime> {
  const { start = 0, end = 0, minutes = 0, order } = typed;
  const isWhole = order.length < 3 || (hasBreaks && after(start, minutes) <= end);
  const kept = isWhole ? order : order.slice(1);
  return Object.fromEntries(kept.map((part) => [part, typed[part]]));
}

/** Ends with its duration, or later. */
function spanFrom(start: number, minutes: number, atLeast: number): FittedTime {
  return { start, end: Math.max(after(start, minutes), atLeast), minutes };
}

const after = (start: number, minutes: number) => start + minutes * MINUTE_MS;
const wholeMinute = (time: number) => Math.floor(time / MINUTE_MS) * MINUTE_MS;
const minutesBetween = (start: number, end: number) => Math.max(0, Math.floor((end - start) / MINUTE_MS));

/** Of an end only the time of day was typed. */
function nextAfter(start: number, end: number): number {
  const late = (end - start) % DAY_MS;
  return start + (late < 0 ? late + DAY_MS : late);
}
