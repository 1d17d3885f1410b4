import { randomUUID } from "node:crypto";
import type { FocusSession, TimeEntry } from "../../../common/records/focus-session.js";
import { LONGEST_PAUSE_MS, timeEntryDurationMs } from "../../../common/time/entries.js";
import { isFresh } from "../../lib/fresh.js";
import { findMember, removeMember } from "./find-member.js";

/** Ending an agent takes a few seconds. */
const MOMENT_MS = 5_000;

/** At most one entry runs. It carries the last sign of work, so that neither a pause nor a crash counts. */
function runningEntry(session: FocusSession): TimeEntry | undefined {
  return session.timeEntries.find((entry) => entry.id === session.activeTimeEntryId);
}

export function openTimeEntry(session: FocusSession, now: string): void {
  const earlier = runningEntry(session);
  // Never refreshed, it says nothing about how long the agent worked.
  if (earlier?.end === null) earlier.end = earlier.start;
  dropMoment(session);
  const entry = newEntry(now, null, "run");
  session.timeEntries.push(entry);
  session.activeTimeEntryId = entry.id;
  session.timerPaused = false;
}

/** False where nobody can have worked all the time: what was noted before stays. */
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

/** For a session that was found not to run any more: what its last refresh noted stays. */
export function releaseActiveEntry(session: FocusSession, now: string): void {
  const entry = runningEntry(session);
  if (entry?.end === null) extendTimeEntry(entry, now);
  session.activeTimeEntryId = null;
}

export function stopTimeEntry(session: FocusSession, now: string, isPaused: boolean): void {
  const entry = runningEntry(session);
  if (entry) extendTimeEntry(entry, now);
  dropMoment(session);
  session.activeTimeEntryId = null;
  session.timerPaused = isPaused;
}

/** Any press after a break begins an entry, also one that ends the work. The first says when the session began. */
function dropMoment(session: FocusSession): void {
  const entry = runningEntry(session);
  if (!entry || session.timeEntries.length === 1) return;
  if (timeEntryDurationMs(entry) < MOMENT_MS) removeMember(session.timeEntries, entry.id);
}

export interface ManualEntry {
  /** A day of the local calendar. */
  date: string;
  /** The moment itself, from a page that may be in another time zone than this computer. Default: noon of that day. */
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

/** Nobody knows yet whether a tracker has the line. */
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
