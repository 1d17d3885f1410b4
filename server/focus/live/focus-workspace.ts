import type { FocusLiveEvent, FocusTurnState } from "../../../common/focus/live-events.js";
import type { TerminalManager } from "../../agents/terminal/terminal-manager.js";
import type { FocusFolder } from "../context.js";

export type { FocusTurnState };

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

  /** Records the folder before an agent begins; a slow record goes on while the agent starts. */
  async beforeSpawn(_session: FocusFolder): Promise<void> {}

  /** Follows an agent that was started, or found again. Fails when the folder can't be found. */
  async afterSpawn(
    _session: FocusFolder & { claudeSessionId?: string },
    _terminalId: string,
  ): Promise<void> {}

  onKilled(_sessionId: string): void {}

  /** Stops following the session and removes what was recorded of its folder. */
  async forget(_sessionId: string): Promise<void> {}

  /** What the windows that show the session are told; ends when the signal fires. */
  async *events(_sessionId: string, _folder: string, _signal: AbortSignal): AsyncGenerator<FocusLiveEvent> {}

  turnState(_sessionId: string): FocusTurnState {
    return "none";
  }

  /** Reads the setting that locks files during a turn again. */
  refreshLocks(): void {}

  /** Reads the setting that keeps the computer awake during a turn again. */
  refreshAwake(): void {}
}
