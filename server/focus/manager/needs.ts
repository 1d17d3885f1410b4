import type { FocusMcpServer, FocusSession } from "../../../common/records/focus-session.js";
import type { TerminalManager } from "../../agents/terminal/terminal-manager.js";
import type { Chats } from "../chats/chats.js";
import type { FocusWorkspace } from "../live/focus-workspace.js";
import type { FocusSessionStore } from "../store/focus-session-store.js";
import type { FailedStarts } from "./failed-starts.js";
import type { SetUpTyping } from "./set-up-typing.js";
import type { TrackedCardOps, TrackedCards } from "./tracked-cards.js";

/** What the manager needs of the rest of the server. */
export interface FocusManagerNeeds {
  terminal: TerminalManager;
  live: FocusWorkspace;
  store: FocusSessionStore;
  /** The server is stopping: agents that lose their terminal now have not ended. */
  isClosing(): boolean;
  getGlobalClaudeBaseDir(): string | undefined;
  /** The board of the session's project, as a server for its agent; null where there is none. */
  boardMcpServer(session: FocusSession): Promise<FocusMcpServer | null>;
  /** The block about the architecture boards that cover a folder; empty when there are none. */
  labBlock(folder: string): Promise<string>;
  /** The instruction that goes with the design skill; empty without that skill. */
  designSkillInstruction(skills: string[]): string;
  trackedCardOps: TrackedCardOps;
}

/** What the steps in a session's life work with. */
export interface ManagerParts extends FocusManagerNeeds {
  cards: TrackedCards;
  chats: Chats;
  setUp: SetUpTyping;
  failedStarts: FailedStarts;
}
