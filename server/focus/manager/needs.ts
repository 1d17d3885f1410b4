import type { FocusMcpServer, FocusSession } from "../../../common/records/focus-session.js";
import type { TerminalManager } from "../../agents/terminal/terminal-manager.js";
import type { Chats } from "../chats/chats.js";
import type { FocusWorkspace } from "../live/focus-workspace.js";
import type { FocusSessionStore } from "../store/focus-session-store.js";
import type { FailedStarts } from "./failed-starts.js";
import type { SetUpTyping } from "./set-up-typing.js";
import type { TrackedCardOps, TrackedCards } from "./tracked-cards.js";

export interface FocusManagerNeeds {
  terminal: TerminalManager;
  live: FocusWorkspace;
  store: FocusSessionStore;
  /** Whether the server is stopping. Agents then lose their terminal, but continue to run. */
  isClosing(): boolean;
  getGlobalClaudeBaseDir(): string | undefined;
  /** The MCP server for the board of the session's project; null if there is none. */
  boardMcpServer(session: FocusSession): Promise<FocusMcpServer | null>;
  /** A text about the architecture boards that cover a folder; empty if there are none. */
  labBlock(folder: string): Promise<string>;
  /** The instruction that belongs to the design skill; empty without that skill. */
  designSkillInstruction(skills: string[]): string;
  trackedCardOps: TrackedCardOps;
}

/** What starting and ending a session needs. */
export interface ManagerParts extends FocusManagerNeeds {
  cards: TrackedCards;
  chats: Chats;
  setUp: SetUpTyping;
  failedStarts: FailedStarts;
}
