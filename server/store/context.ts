import type { AppConfig } from "../../common/records/config.js";
import type { ProjectSlug } from "../../common/records/project.js";
import type { ProjectBoard } from "./board/board-store.js";
import type { FolderStore } from "./projects/folder-store.js";
import type { ProjectRegistry } from "./projects/project-registry.js";
import type { SessionManager } from "./sessions/session-manager.js";

/** What all parts of the server can use: the stores and the live configuration. */
export interface StoreContext {
  registry: ProjectRegistry;
  folderStore: FolderStore;
  /**
   * Returns a project's board. Read and change cards with it. To create, move or remove them, use the functions in
   * `server/agents/cards/`.
   */
  getBoardManager(slug: ProjectSlug): Promise<ProjectBoard>;
  /** Call this after a project has joined or left the team cloud, so that the next request opens the right board. */
  evictBoardManager(slug: ProjectSlug): Promise<void>;
  getSessionManager(slug: ProjectSlug): Promise<SessionManager>;
  /** `config.set` assigns each changed key to this object, so read settings only when you need them. */
  config: AppConfig;
  getCloudConfig(): CloudAccess | null;
}

/** The team cloud's address and this machine's token for it. */
export interface CloudAccess {
  workersUrl: string;
  apiToken: string;
}
