import type { AgentsContext } from "../agents/context.js";
import type { FocusWorkspace } from "./live/focus-workspace.js";
import type { FocusManager } from "./manager/focus-manager.js";
import type { FocusSessionStore } from "./store/focus-session-store.js";

/** What the procedures of Focus need of the server. Each member is made on first use. */
export interface FocusContext extends AgentsContext {
  getFocusStore(): Promise<FocusSessionStore>;
  getFocusManager(): Promise<FocusManager>;
  getFocusWorkspace(): Promise<FocusWorkspace>;
}

/** The session as the live workspace, its snapshots and its watchers know it. */
export interface FocusFolder {
  id: string;
  workingProjectDir: string;
}
