import type { FocusSession } from "../../../common/records/focus-session.js";
import { logFailure } from "../../lib/log.js";
import type { FocusSessionStore } from "../store/focus-session-store.js";
import { releaseActiveEntry } from "../store/time-entries.js";

/**
 * Whether the session's timer is running or paused. Ending a session stops its timer, so a session that isn't running
 * but has an open timer was interrupted.
 */
export function hasOpenTimer({ activeTimeEntryId, timerPaused }: FocusSession): boolean {
  return activeTimeEntryId !== null || timerPaused;
}

/**
 * Cleans up the timers that the last server left open. If a session was interrupted, for example by a power cut, stops
 * its timer. Also marks that session as saved, because the user hasn't ended it.
 */
export async function settleAfterRestart(
  store: FocusSessionStore,
  sessions: readonly FocusSession[],
  isRunning: (session: FocusSession) => boolean,
): Promise<void> {
  for (const session of sessions.filter(hasOpenTimer)) {
    try {
      await settle(store, session, isRunning(session));
    } catch (error) {
      logFailure("focus", `the time of session ${session.id} was left open`, error);
    }
  }
}

async function settle(store: FocusSessionStore, session: FocusSession, isRunning: boolean): Promise<void> {
  const isCounting = session.activeTimeEntryId !== null;
  if (!isRunning && (isCounting || !session.saved)) await store.mutate(session.id, saveInterrupted);
  // A local chat has no agent that could have worked in the meantime, so start a new time entry.
  else if (isRunning && isCounting && session.runtime === "local") await store.openTimeEntry(session.id);
}

function saveInterrupted(session: FocusSession): void {
  session.saved = true;
  const running = session.timeEntries.find(({ id }) => id === session.activeTimeEntryId);
  // The entry ends at its last refresh. If it was never refreshed, it ends where it started.
  if (running) releaseActiveEntry(session, running.start);
}
