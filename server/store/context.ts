import type { AppConfig } from "../../common/records/config.js";
import type { ProjectBoard } from "./board/board-store.js";
import type { FolderStore } from "./projects/folder-store.js";
import type { ProjectRegistry } from "./projects/project-registry.js";
import type { SessionManager } from "./sessions/session-manager.js";

/** What every room can reach: the stores and the live configuration. */
export interface StoreContext {
  registry: ProjectRegistry;
  folderStore: FolderStore;
  /**
   * The one way to a project's board, by slug or id. Cards are read and changed here; the doors in
   * `server/agents/cards/` make, move and remove them.
   */
  getBoardManager(project: string): Promise<ProjectBoard>;
  /** After a project joined or left the team cloud: the next request chooses its store again. */
  evictBoardManager(project: string): Promise<void>;
  getSessionManager(project: string): Promise<SessionManager>;
  /** `config.set` assigns each changed key here; read settings at the moment of use. */
  config: AppConfig;
  getCloudConfig(): CloudAccess | null;
}

/** The team cloud's address and this machine's token for it. */
export interface CloudAccess {
  workersUrl: string;
  apiToken: string;
}
