import type { Card } from "../../common/records/board.js";
import type { CommandMcpServer } from "../agents/agent/mcp-entries.js";
import type { TerminalManager } from "../agents/terminal/terminal-manager.js";
import type { FocusSession, FocusSessionStore } from "./focus-session-store.js";
import type { FocusWorkspace } from "./focus-workspace.js";

/** An MCP server as a session in Focus keeps it. */
export interface FocusMcpServer extends Required<CommandMcpServer> {
  name: string;
  transport: "stdio";
  headers: Record<string, string>;
}

export type FocusCardLink = NonNullable<FocusSession["cardLink"]>;

/** An architecture board that an agent may be told of. */
export interface FocusBlueprint {
  id: string;
  name: string;
  linkedDir: string | null;
  syncSlug: string | null;
  stack: string;
}

/** What the manager needs of the rest of the server. */
export interface FocusManagerNeeds {
  terminal: TerminalManager;
  live: FocusWorkspace;
  store: FocusSessionStore;
  getGlobalClaudeBaseDir(): string | undefined;
  /** The board of the session's project, as a server for its agent; null where there is none. */
  boardMcpServer(session: FocusSession): Promise<FocusMcpServer | null>;
  listBlueprints(): Promise<FocusBlueprint[]>;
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
