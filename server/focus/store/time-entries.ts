import { randomUUID } from "node:crypto";
import type { FocusSession, TimeEntry } from "../../../common/records/focus-session.js";
import { LONGEST_PAUSE_MS, timeEntryDurationMs } from "../../../common/time/entries.js";
import { isFresh } from "../../lib/fresh.js";
import { findMember, removeMember } from "./find-member.js";

/** Shorter entries are dropped, because just ending an agent takes a few seconds. */
const MOMENT_MS = 5_000;

/**
 * Returns the running entry; there is at most one. Its end is when work was last seen, so that neither a pause nor a
 * crash counts.
 */
function runningEntry(session: FocusSession): TimeEntry | undefined {
  return session.timeEntries.find((entry) => entry.id === session.activeTimeEntryId);
}

export function openTimeEntry(session: FocusSession, now: string): void {
  const earlier = runningEntry(session);
  // Don't count an entry that was never refreshed, because we don't know how long the agent worked.
  if (earlier?.end === null) earlier.end = earlier.start;
  dropShortEntry(session);
  const entry = newEntry(now, null, "run");
  session.timeEntries.push(entry);
  session.activeTimeEntryId = entry.id;
  session.timerPaused = false;
}

/** Extends an entry up to now. Returns false if the gap is too long to have been work, and keeps the earlier end. */
function extendTimeEntry(entry: TimeEntry, now: string): boolean {
  const until = entry.end ?? entry.start;
  const isWorked = isFresh(Date.parse(until), LONGEST_PAUSE_MS, Date.parse(now));
  entry.end = isWorked ? now : until;
  return isWorked;
}

export function refreshTimeEntry(session: FocusSession, now: string): void {
  const entry = runningEntry(session);
  if (entry && !extendTimeEntry(entry, now)) openTimeEntry(session, now);
}

/**
 * Stops the timer of a session that ended without stopping it. The time counts up to the last refresh. If there was
 * none, it counts up to `now`, unless that is too long to have been work.
 */
export function releaseActiveEntry(session: FocusSession, now: string): void {
  const entry = runningEntry(session);
  if (entry?.end === null) extendTimeEntry(entry, now);
  session.activeTimeEntryId = null;
}

export function stopTimeEntry(session: FocusSession, now: string, isPaused: boolean): void {
  const entry = runningEntry(session);
  if (entry) extendTimeEntry(entry, now);
  dropShortEntry(session);
  session.activeTimeEntryId = null;
  session.timerPaused = isPaused;
}

/**
 * Removes the running entry if it is only a moment long. After a break, any click starts an entry, even the click that
 * ends the session. Keeps a session's first entry, because it shows when the session started.
 */
function dropShortEntry(session: FocusSession): void {
  const entry = runningEntry(session);
  if (!entry || session.timeEntries.length === 1) return;
  if (timeEntryDurationMs(entry) < MOMENT_MS) removeMember(session.timeEntries, entry.id);
}

export interface ManualEntry {
  /** A day in the local time zone. */
  date: string;
  /** The exact start, because the page may be in another time zone than this computer. Defaults to noon of `date`. */
  startedAt?: string | undefined;
  durationMs: number;
}

export function addManualEntry(session: FocusSession, { date, startedAt, durationMs }: ManualEntry): void {
  const [year = 0, month = 0, day = 0] = date.split("-").map(Number);
  const noon = new Date(year, month - 1, day, 12);
  const isThatDay = noon.getFullYear() === year && noon.getMonth() === month - 1 && noon.getDate() === day;
  if (!isThatDay) throw new Error(`Invalid date: ${date}`);
  const start = startedAt ? new Date(startedAt) : noon;
  const end = new Date(start.getTime() + durationMs);
  session.timeEntries.push(newEntry(start.toISOString(), end.toISOString(), "manual"));
}

export function setEntryDuration(session: FocusSession, entryId: string, overrideMs: number): void {
  editableEntry(session, entryId).overrideMs = overrideMs;
}

export function deleteTimeEntry(session: FocusSession, entryId: string): void {
  removeMember(session.timeEntries, editableEntry(session, entryId).id);
}

export function markEntriesLogged(session: FocusSession, entryIds: readonly string[], now: string): void {
  for (const entry of entryIds.map((id) => endedEntry(session, id))) entry.loggedAt ??= now;
}

/** Thrown if an entry is being sent, and we don't know yet whether the time tracker has it. */
export class TimeSentError extends Error {}

function editableEntry(session: FocusSession, entryId: string): TimeEntry {
  const entry = endedEntry(session, entryId);
  if (entry.loggedAt !== null) throw new Error("This entry was already logged to Teamwork");
  if (session.timeSent?.entryIds.includes(entryId))
    throw new TimeSentError("This entry is on its way to Teamwork");
  return entry;
}

function endedEntry(session: FocusSession, entryId: string): TimeEntry {
  const entry = findMember(session.timeEntries, entryId, "Time entry");
  if (entry.id === session.activeTimeEntryId)
    throw new Error("This entry is still running — end the session first");
  return entry;
}

function newEntry(start: string, end: string | null, source: TimeEntry["source"]): TimeEntry {
  return { id: randomUUID(), start, end, overrideMs: null, source, loggedAt: null };
}
