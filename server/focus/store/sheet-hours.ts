/*
 * Connects a session's time entries to the code that logs hours, as an `HoursRecord` whose changes
 * all go through `store.mutate`. The shared state is `timeSent` on the session: it holds the
 * reserved entry ids and, after `noteLost`, also the entry in question. `markLogged` and
 * `keepLost` stamp entries as logged and clear it, while `forgetLost` only clears it.
 */
import type { FocusSession } from "../../../common/records/focus-session.js";
import {
  isStillUnlogged,
  leftToLogText,
  type UnloggedTime,
  unloggedTime,
} from "../../../common/time/entries.js";
import { TIME_CHANGED } from "../../../common/time/time-log.js";
import { type HoursRecord, loggedAlready } from "../../agents/hours-record.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { FocusSessionStore } from "./focus-session-store.js";

/** Returns entries of a session's time sheet in the form that logging and changing hours needs. */
export function sheetHours(
  store: Pick<FocusSessionStore, "get" | "mutate">,
  sessionId: string,
  lines: UnloggedTime,
): HoursRecord {
  const change = async (edit: (session: FocusSession, now: string) => void) => {
    await store.mutate(sessionId, edit);
  };
  const settle = (session: FocusSession, entryIds: readonly string[], now: string) => {
    // `??=` keeps the time of entries that were logged before, so settling twice doesn't move it.
    for (const entry of session.timeEntries) if (entryIds.includes(entry.id)) entry.loggedAt ??= now;
    session.timeSent = undefined;
    session.timeTask = undefined;
  };
  return {
    owner: ["focus", sessionId],
    async read() {
      const session = await store.get(sessionId);
      return { lost: session?.timeSent?.entry, task: session?.timeTask };
    },
    /** Reserves the entries. From now on, they can't be changed until it is known whether they were logged. */
    claim: (found) =>
      change((session) => {
        const { timeEntries, activeTimeEntryId } = session;
        // Checked within the change that also sets the reservation. If it throws, `timeSent` isn't
        // touched.
        if (!isStillUnlogged(lines, timeEntries, activeTimeEntryId)) {
          const { ms } = unloggedTime(timeEntries, activeTimeEntryId);
          // Only if no time is left can the found entry account for all of it. Otherwise the
          // caller learns how much is still to log.
          if (found && ms === 0) throw loggedAlready(found);
          throw new RpcError("CONFLICT", leftToLogText(ms), { type: TIME_CHANGED });
        }
        session.timeSent = { entryIds: lines.entryIds };
      }),
    keepTask: (task) =>
      change((session) => {
        session.timeTask = task;
      }),
    noteLost: (entry) =>
      change((session) => {
        // Keeps the ids next to the entry, because `keepLost` later needs them to know what to
        // stamp.
        session.timeSent = { entryIds: lines.entryIds, entry };
      }),
    // Uses the stored ids rather than `lines`, which may name other entries than the reservation
    // does. Without a reservation no entry is stamped.
    keepLost: () => change((session, now) => settle(session, session.timeSent?.entryIds ?? [], now)),
    forgetLost: () =>
      change((session) => {
        // The entries stay unlogged and `timeTask` is kept.
        session.timeSent = undefined;
      }),
    markLogged: () => change((session, now) => settle(session, lines.entryIds, now)),
  };
}
