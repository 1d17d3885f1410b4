import type { FocusSession } from "./focus-session-store.js";

/** Runs the agents of sessions in Focus. */
export class FocusManager {
  /** Attaches the agents that outlived the server and gives their sessions' ids. */
  async reattach(): Promise<string[]> {
    return [];
  }

  isRunning(_session: FocusSession): boolean {
    return false;
  }

  /** Extends the time entries of sessions that run and closes those of the others. */
  async refreshTimeEntries(): Promise<void> {}

  /** Takes cards out of In Progress whose session doesn't run. */
  async sweepTrackedCards(): Promise<void> {}
}
