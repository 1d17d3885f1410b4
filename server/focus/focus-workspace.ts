/** "waiting": the agent waits for the user; "none": no agent runs. */
export type FocusTurnState = "working" | "waiting" | "idle" | "none";

/** Follows what the agents of sessions in Focus do to their folders. */
export class FocusWorkspace {
  turnState(_sessionId: string): FocusTurnState {
    return "none";
  }

  /** Reads the setting that locks files during a turn again. */
  refreshLocks(): void {}

  /** Reads the setting that keeps the computer awake during a turn again. */
  refreshAwake(): void {}
}
