/** "waiting": the agent waits for the user; "none": no agent runs. */
export type FocusTurnState = "working" | "waiting" | "idle" | "none";

export type FocusFileChange = "add" | "change" | "unlink" | "addDir" | "unlinkDir";

interface LockState {
  /** An agent is working in the folder. */
  locked: boolean;
  /** The files that it works on. */
  paths: string[];
}

/** What the folder's watcher reports. */
export type FocusWatchEvent =
  | { kind: "fs"; change: FocusFileChange; path: string; at: number }
  | { kind: "git"; at: number }
  | { kind: "watch"; mode: "ok" | "polling" | "off"; reason?: string };

/** What the windows that show a session are told at once. Paths are relative to the working folder. */
export type FocusLiveEvent =
  | FocusWatchEvent
  /** "hello" comes first; "resync" stands for events that nobody fetched in time. */
  | ({ kind: "hello" | "resync"; turn: FocusTurnState } & LockState)
  | { kind: "turn"; state: Exclude<FocusTurnState, "none">; turnId: number }
  | { kind: "turns" }
  | { kind: "turnFile"; path: string; at: number }
  | ({ kind: "lock" } & LockState);
