import type { FocusSession } from "../../../common/records/focus-session.js";
import { logFailure } from "../../lib/log.js";
import type { FocusSessionStore } from "../store/focus-session-store.js";
import { releaseActiveEntry } from "../store/time-entries.js";

/** Whether the time of a session still counts, or is to go on. One that somebody has ended has neither. */
export function isUnderWay({ activeTimeEntryId, timerPaused }: FocusSession): boolean {
  return activeTimeEntryId !== null || timerPaused;
}

/**
 * Settles what the last server left open. A session that was cut off, as by a power cut, has not been ended by
 * anybody: it is kept, also when nobody had saved it. And no time counts in which no server ran.
 */
export async function settleAfterRestart(
  store: FocusSessionStore,
  sessions: readonly FocusSession[],
  isRunning: (session: FocusSession) => boolean,
): Promise<void> {
  for (const session of sessions.filter(isUnderWay)) {
    try {
      await settle(store, session, isRunning(session));
    } catch (error) {
      logFailure("focus", `the time of session ${session.id} was left open`, error);
    }
  }
}

async function settle(store: FocusSessionStore, session: FocusSession, isRunning: boolean): Promise<void> {
  const isCounting = session.activeTimeEntryId !== null;
  if (!isRunning && (isCounting || !session.saved)) await store.mutate(session.id, keepCutOff);
  // A chat has no agent that could have worked meanwhile.
  else if (isRunning && isCounting && session.runtime === "local") await store.openTimeEntry(session.id);
}

function keepCutOff(session: FocusSession): void {
  session.saved = true;
  const running = session.timeEntries.find(({ id }) => id === session.activeTimeEntryId);
  // It ends with the last sign of the agent.
  if (running) releaseActiveEntry(session, running.start);
}
