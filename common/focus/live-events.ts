/** "waiting": the agent waits for the user. "none": no agent is running. */
export type FocusTurnState = "working" | "waiting" | "idle" | "none";

export type FocusFileChange = "add" | "change" | "unlink" | "addDir" | "unlinkDir";

interface LockState {
  /** Whether an agent is working in the folder. */
  locked: boolean;
  /** The files that the agent is working on. */
  paths: string[];
}

/** What the folder's watcher reports. */
export type FocusWatchEvent =
  | { kind: "fs"; change: FocusFileChange; path: string; at: number }
  | { kind: "git"; at: number }
  | { kind: "watch"; mode: "ok" | "polling" | "off"; reason?: string };

/** Events for the windows that show a session. Paths are relative to the working folder. */
export type FocusLiveEvent =
  | FocusWatchEvent
  /** "hello" is the first event. "resync" replaces the events that a slow window missed. */
  | ({ kind: "hello" | "resync"; turn: FocusTurnState } & LockState)
  | { kind: "turn"; state: Exclude<FocusTurnState, "none">; turnId: number }
  | { kind: "turns" }
  | { kind: "turnFile"; path: string; at: number }
  | ({ kind: "lock" } & LockState);
