import type { FocusLiveEvent, FocusTurnState } from "../../../common/focus/live-events.js";
import type { ChangedPath, SnapshotSpec } from "../../../common/focus/snapshots.js";
import type { TerminalManager } from "../../agents/terminal/terminal-manager.js";
import type { FocusFolder } from "../context.js";
import type { SnapshotEntry } from "../snapshots/snapshot-store.js";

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

  /** Whether an agent works in the folder, in one around it, or in one inside it. */
  isLocked(_folder: string): boolean {
    return false;
  }

  /** Throws a `FocusLockedError` while an agent works in the folder. */
  assertUnlocked(_folder: string): void {}

  /** The files that agents work on, relative to the folder. */
  lockedPaths(_folder: string): string[] {
    return [];
  }

  /** Throws for a file that an agent works on; marks the others as about to be written by the user. */
  async assertFileWritable(_folder: string, _paths: readonly string[]): Promise<void> {}

  async readSnapshot(_session: FocusFolder, _spec: SnapshotSpec, _path: string): Promise<string | null> {
    return null;
  }

  async readSnapshotEntry(_session: FocusFolder, _spec: SnapshotSpec, _path: string): Promise<SnapshotEntry> {
    return { kind: "absent" };
  }

  async hasSnapshot(_session: FocusFolder, _spec: SnapshotSpec): Promise<boolean> {
    return false;
  }

  /** Null when that state of the folder was not recorded. */
  async changedSince(_session: FocusFolder, _spec: SnapshotSpec): Promise<ChangedPath[] | null> {
    return null;
  }

  /** Reads the setting that locks files during a turn again. */
  refreshLocks(): void {}

  /** Reads the setting that keeps the computer awake during a turn again. */
  refreshAwake(): void {}
}
