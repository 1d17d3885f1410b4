import type { FocusSession } from "../../../../common/records/focus-session.js";
import { formatElapsed, roundUpToFiveMinutes } from "../../../../common/time/clock.js";
import {
  entriesStartDateTime,
  isStillUnlogged,
  type UnloggedTime,
  unloggedTime,
} from "../../../../common/time/entries.js";
import { largeAnswer, server } from "../../../kit/rpc.js";

/** All of a session's time that can be logged, and what it puts into the form's fields. */
export interface OfferedTime {
  unlogged: UnloggedTime;
  minutes: number;
  date: string;
  time: string;
}

export function offeredTime({
  timeEntries,
  activeTimeEntryId,
}: Pick<FocusSession, "timeEntries" | "activeTimeEntryId">): OfferedTime {
  const unlogged = unloggedTime(timeEntries, activeTimeEntryId);
  const { hours, minutes } = roundUpToFiveMinutes(unlogged.ms);
  const start = entriesStartDateTime(timeEntries, new Set(unlogged.entryIds), Date.now(), unlogged.ms);
  return { unlogged, minutes: hours * 60 + minutes, ...start };
}

/** What there is to log now, when another window has logged, changed or deleted some of what was offered; else null. */
export async function changedOffer(
  sessionId: string,
  { unlogged }: OfferedTime,
): Promise<OfferedTime | null> {
  const { session } = await server.focus.get.query({ sessionId }, largeAnswer);
  if (!session || isStillUnlogged(unlogged, session.timeEntries, session.activeTimeEntryId)) return null;
  return offeredTime(session);
}

export function changeText({ unlogged: { ms } }: OfferedTime): string {
  const left = ms > 0 ? `${formatElapsed(ms)} is left to log.` : "Nothing is left to log.";
  return `Some of this time was logged, changed or deleted meanwhile. ${left}`;
}

/** Teamwork takes the same time twice, so the windows log one after another, from the look at the record to its marks. */
export async function logInTurn(sessionId: string, log: () => Promise<void>): Promise<void> {
  if (navigator.locks) await navigator.locks.request(`plenara:time of ${sessionId}`, log);
  else await log();
}
