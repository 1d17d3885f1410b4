import { formatElapsed, localDateString, localTimeString, shortMonthDay } from "./clock.js";

const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * A running entry is extended while the agent or the user works. If that doesn't happen for this long, nobody worked or
 * the computer was asleep. The limit is high because we can't see a user who tests the result in their own browser.
 */
export const LONGEST_PAUSE_MS = 30 * 60_000;

/** An entry of a Focus session's time sheet, with the fields that the sums need. Times are in ISO 8601. */
export interface TimeSheetEntry {
  id: string;
  start: string;
  /** For a running entry, this is when work was last seen. Null until that was checked for the first time. */
  end: string | null;
  /** A duration that the user entered instead of the measured one. */
  overrideMs?: number | null;
  /** Null until the entry is logged to a time tracker. */
  loggedAt?: string | null;
  /** "run" if the agent worked in that time. */
  source?: string;
}

type Entries = readonly TimeSheetEntry[];

/** "Mar 4 · 23:10 - 00:20 +1d". Only the day if the user added the entry by hand. */
export function timeEntryLabel({
  start,
  end,
  source,
}: Pick<TimeSheetEntry, "start" | "end" | "source">): string {
  const from = new Date(start);
  const day = shortMonthDay(from);
  if (source === "manual") return day;
  const startLabel = `${day} · ${localTimeString(from)}`;
  if (end === null) return startLabel;
  const to = new Date(end);
  const days = dayNumber(to) - dayNumber(from);
  return `${startLabel} - ${localTimeString(to)}${days > 0 ? ` +${days}d` : ""}`;
}

/** Numbers the calendar days, because two of them aren't always a multiple of 24 hours apart. */
function dayNumber(date: Date): number {
  return Math.round(Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / DAY_MS);
}

export function timeEntryDurationMs(entry: TimeSheetEntry): number {
  if (entry.overrideMs !== undefined && entry.overrideMs !== null) return entry.overrideMs;
  return entry.end === null ? 0 : elapsedMs(entry.start, Date.parse(entry.end));
}

/**
 * The duration of the running entry. Null if there is none. After a long pause, it ends where the work ended, because
 * only that will be logged.
 */
export function activeEntryElapsedMs(
  entries: Entries,
  activeId: string | null | undefined,
  now: number,
): number | null {
  const active = activeId ? entries.find((entry) => entry.id === activeId) : undefined;
  if (!active) return null;
  const worked = Date.parse(active.end ?? active.start);
  return elapsedMs(active.start, now - worked < LONGEST_PAUSE_MS ? now : worked);
}

export function entriesTotalMs(entries: Entries, activeId: string | null | undefined, now: number): number {
  return sumMs(without(entries, activeId)) + (activeEntryElapsedMs(entries, activeId, now) ?? 0);
}

export interface UnloggedTime {
  entryIds: readonly string[];
  ms: number;
}

/**
 * Returns the time that can be logged, with its entries. Always use both together, otherwise the wrong entries are
 * marked as logged.
 */
export function unloggedTime(entries: Entries, activeId: string | null | undefined): UnloggedTime {
  const unlogged = without(entries, activeId).filter((entry) => !entry.loggedAt);
  return { entryIds: unlogged.map(({ id }) => id), ms: sumMs(unlogged) };
}

/**
 * Whether exactly this time can still be logged. False if some of it was logged, changed or deleted in the meantime.
 * Newer entries don't matter.
 */
export function isStillUnlogged(
  { entryIds, ms }: UnloggedTime,
  entries: Entries,
  activeId: string | null | undefined,
): boolean {
  const taken = new Set(entryIds);
  const left = unloggedTime(
    entries.filter(({ id }) => taken.has(id)),
    activeId,
  );
  return left.entryIds.length === entryIds.length && left.ms === ms;
}

/** Explains why the time that the user wanted to log is no longer the same. */
export function leftToLogText(ms: number): string {
  const left = ms > 0 ? `${formatElapsed(ms)} is left to log.` : "All time has been logged.";
  return `Some of this time was logged, changed or deleted meanwhile. ${left}`;
}

/**
 * Returns the time since the agent was last started, and how much of it the agent worked. Null if `since` is missing.
 */
export function runSpanSince(
  entries: Entries,
  activeId: string | null | undefined,
  since: string | null | undefined,
  now: number,
): { totalMs: number; workedMs: number } | null {
  if (!since) return null;
  const from = Date.parse(since);
  const runs = entries.filter((entry) => entry.source === "run" && Date.parse(entry.start) >= from);
  return { totalMs: elapsedMs(since, now), workedMs: entriesTotalMs(runs, activeId, now) };
}

/** When an agent was last started. Null if none ever worked. */
export function lastRunStart(entries: Entries): string | null {
  const starts = entries.filter(({ source }) => source === "run").map(({ start }) => start);
  return starts.reduce<string | null>((last, start) => (last === null || start > last ? start : last), null);
}

/**
 * Returns the start of the work that is about to be logged, for the fields of a form. Without entries, this is
 * `fallbackMs` before now.
 */
export function entriesStartDateTime(
  entries: Entries,
  ids: ReadonlySet<string>,
  now: number,
  fallbackMs: number,
): { date: string; time: string } {
  const starts = entries
    .filter((entry) => ids.has(entry.id))
    .map((entry) => Date.parse(entry.start))
    .filter(Number.isFinite);
  const start = new Date(starts.length > 0 ? Math.min(...starts) : now - Math.max(0, fallbackMs));
  return { date: localDateString(start), time: localTimeString(start) };
}

/** Never negative or NaN, because clocks are set back, and one damaged time must not spoil a whole sum. */
function elapsedMs(start: string, end: number): number {
  return Math.max(0, end - Date.parse(start)) || 0;
}

function sumMs(entries: Entries): number {
  return entries.reduce((sum, entry) => sum + timeEntryDurationMs(entry), 0);
}

function without(entries: Entries, id: string | null | undefined): Entries {
  return entries.filter((entry) => entry.id !== id);
}
