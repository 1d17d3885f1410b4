import type { TerminalManager } from "../agents/terminal/terminal-manager.js";

/** "waiting": the agent waits for the user; "none": no agent runs. */
export type FocusTurnState = "working" | "waiting" | "idle" | "none";

/** What the workspace needs of the rest of the server. */
export interface FocusWorkspaceNeeds {
  terminal: TerminalManager;
  snapshotDirFor(sessionId: string): string;
  /** Whether files are locked while an agent has its turn. */
  lockFiles(): boolean;
  keepAwake(isWorking: boolean): void;
  /** An agent says that it copied so many characters. */
  onClaudeCopy(sessionId: string, chars: number, to: "tmux" | "clipboard"): void;
}

/** Follows what the agents of sessions in Focus do to their folders. */
export class FocusWorkspace {
  constructor(readonly needs?: FocusWorkspaceNeeds) {}

  turnState(_sessionId: string): FocusTurnState {
    return "none";
  }

  /** Reads the setting that locks files during a turn again. */
  refreshLocks(): void {}

  /** Reads the setting that keeps the computer awake during a turn again. */
  refreshAwake(): void {}
}
