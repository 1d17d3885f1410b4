import type { ScopeDocument, ScopeLink } from "../../../common/records/scope.js";
import { isScopeDate, scopeDay } from "../../../common/scope/dates.js";

const DAY_MS = 86_400_000;
/** Keeps a single day visible even if the project takes years. */
export const TIMELINE_MIN_BAR_PERCENT = 0.6;

/** The time that the timeline shows, in milliseconds. `hi` is the end of the last day. */
export interface TimelineRange {
  lo: number;
  hi: number;
}

/** Returns the days of the work that is linked to each phase's items, oldest first. */
export function linkDatesByMilestone(
  { items }: ScopeDocument,
  links: readonly ScopeLink[],
): Map<string, string[]> {
  const milestones = new Map(items.map(({ id, milestoneId }) => [id, milestoneId]));
  const dates = new Map<string, string[]>();
  for (const { itemId, createdAt } of links) {
    const milestone = milestones.get(itemId);
    if (milestone === undefined || !isScopeDate(scopeDay(createdAt))) continue;
    const days = dates.get(milestone) ?? [];
    days.push(scopeDay(createdAt));
    dates.set(milestone, days);
  }
  for (const days of dates.values()) days.sort();
  return dates;
}

/** Returns the range that includes all dates. Null if there are none. */
export function timelineRange(dates: Iterable<string | null>): TimelineRange | null {
  const times = Array.from(dates).flatMap((date) => (date && isScopeDate(date) ? timeOf(date) : []));
  if (times.length === 0) return null;
  let [lo, hi] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const time of times) {
    lo = Math.min(lo, time);
    hi = Math.max(hi, time);
  }
  return { lo, hi: hi + DAY_MS };
}

const timeOf = (date: string) => Date.parse(`${date}T00:00:00Z`);

export function positionOf({ lo, hi }: TimelineRange, date: string): number {
  return ((timeOf(date) - lo) / (hi - lo)) * 100;
}

/** Returns the position and width of a bar in percent, with both days included. */
export function spanOf(range: TimelineRange, start: string, end: string): { left: number; width: number } {
  const width = ((timeOf(end) + DAY_MS - timeOf(start)) / (range.hi - range.lo)) * 100;
  return { left: positionOf(range, start), width: Math.max(TIMELINE_MIN_BAR_PERCENT, width) };
}

export function monthTicks({ lo, hi }: TimelineRange): { label: string; position: number }[] {
  const ticks: { label: string; position: number }[] = [];
  const first = new Date(lo);
  for (let month = 1; ; month++) {
    const date = new Date(Date.UTC(first.getUTCFullYear(), first.getUTCMonth() + month, 1));
    if (date.getTime() >= hi) return ticks;
    const name = date.toLocaleDateString("en-US", { month: "short", timeZone: "UTC" });
    const hasYear = ticks.length === 0 || date.getUTCMonth() === 0;
    ticks.push({
      label: hasYear ? `${name} ${date.getUTCFullYear()}` : name,
      position: ((date.getTime() - lo) / (hi - lo)) * 100,
    });
  }
}
