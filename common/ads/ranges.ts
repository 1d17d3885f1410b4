import { counted } from "../counted.js";
/** The first and the last day, such as "2026-05-01", in UTC. Both are part of the range. */
export interface AdsRange {
  start: string;
  end: string;
}

export interface ReportingWindows {
  primary: AdsRange;
  comparison: AdsRange;
  /** How many days of the primary range are still collecting conversions. */
  laggingDays: number;
  lagWarning: string | null;
  days: number;
}

/** Google Ads keeps adding conversions to a day for this many days. */
export const LAG_DAYS = 3;

const DAY_MS = 86_400_000;
const LONG_RANGE_DAYS = 28;

const timeOf = (day: string) => {
  const [year = 0, month = 1, date = 1] = day.split("-").map(Number);
  return Date.UTC(year, month - 1, date);
};

export function dayText(at: Date): string {
  return at.toISOString().slice(0, 10);
}

function daysBetween(from: string, to: string): number {
  return Math.round((timeOf(to) - timeOf(from)) / DAY_MS);
}

function daysAfter(day: string, days: number): string {
  return dayText(new Date(timeOf(day) + days * DAY_MS));
}

/**
 * Whether both ends are dates in the right order. A day past the end of its month, such as "2024-02-31", counts as one
 * of the next month.
 */
export function isValidRange({ start, end }: AdsRange): boolean {
  const isDay = (day: string) => /^\d{4}-(?:0[1-9]|1[0-2])-(?:0[1-9]|[12]\d|3[01])$/.test(day);
  return isDay(start) && isDay(end) && timeOf(start) <= timeOf(end);
}

/**
 * Returns the range, the equally long range before it to compare it with, and a warning if the last days of the range
 * are still incomplete.
 */
export function resolveWindows(range: AdsRange, today: string): ReportingWindows {
  const { start, end } = range;
  const days = daysBetween(start, end) + 1;
  const laggingDays = Math.min(days, Math.max(0, LAG_DAYS - daysBetween(end, today)));
  const lagWarning =
    laggingDays > 0
      ? `The last ${counted(laggingDays, "day")} of this range (to ${end}) are still collecting conversions, so revenue and ROAS there are undercounted. Treat a decline in those days as unconfirmed rather than real.`
      : null;
  const comparison = { start: daysAfter(start, -days), end: daysAfter(start, -1) };
  return { primary: range, comparison, laggingDays, lagWarning, days };
}

/** The last `count` days up to yesterday. */
export function lastDays(count: number, today: string): AdsRange {
  return { start: daysAfter(today, -count), end: daysAfter(today, -1) };
}

export function lastFullMonth(today: string): AdsRange {
  const first = `${today.slice(0, 7)}-01`;
  const end = daysAfter(first, -1);
  return { start: `${end.slice(0, 7)}-01`, end };
}

/**
 * Returns a longer range to compare a short one with, because late conversions distort the figures of a few days. Null
 * if the range is long enough.
 */
export function secondOpinion(range: AdsRange, today: string): AdsRange | null {
  const { days } = resolveWindows(range, today);
  if (days >= LONG_RANGE_DAYS) return null;
  return lastDays(days <= 7 ? 14 : 2 * days, today);
}
