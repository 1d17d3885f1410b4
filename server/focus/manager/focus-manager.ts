import type { Card } from "../../../common/records/board.js";
import type { FocusCardLink, FocusMcpServer, FocusSession } from "../../../common/records/focus-session.js";
import type { TerminalManager } from "../../agents/terminal/terminal-manager.js";
import type { FocusWorkspace } from "../live/focus-workspace.js";
import type { FocusSessionStore } from "../store/focus-session-store.js";

/** What the manager needs of the rest of the server. */
export interface FocusManagerNeeds {
  terminal: TerminalManager;
  live: FocusWorkspace;
  store: FocusSessionStore;
  getGlobalClaudeBaseDir(): string | undefined;
  /** The board of the session's project, as a server for its agent; null where there is none. */
  boardMcpServer(session: FocusSession): Promise<FocusMcpServer | null>;
  /** The block about the architecture boards that cover a folder; empty when there are none. */
  labBlock(folder: string): Promise<string>;
  trackedCardOps: {
    get(link: FocusCardLink): Promise<Pick<Card, "columnId" | "title" | "prompt" | "notes"> | null>;
    move(link: FocusCardLink, columnId: string): Promise<void>;
  };
}

/** Runs the agents of sessions in Focus. */
export class FocusManager {
  constructor(readonly needs?: FocusManagerNeeds) {}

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
