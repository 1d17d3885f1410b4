import type { AgentsContext } from "../agents/context.js";
import type { FocusWorkspace } from "./live/focus-workspace.js";
import type { FocusManager } from "./manager/focus-manager.js";
import type { FocusSessionStore } from "./store/focus-session-store.js";

/** What the procedures of Focus need from the server. Each service is created on first use. */
export interface FocusContext extends AgentsContext {
  getFocusStore(): Promise<FocusSessionStore>;
  getFocusManager(): Promise<FocusManager>;
  getFocusWorkspace(): Promise<FocusWorkspace>;
}

/** The part of a session that the live workspace, its snapshots and its watchers need. */
export interface FocusFolder {
  id: string;
  workingProjectDir: string;
}
