import { access } from "node:fs/promises";
import type { AppConfig } from "../../common/records/config.js";
import { isMissing } from "../lib/file-error.js";
import type { BoardStore } from "../store/board/board-store.js";
import { platformCloudConfig } from "../store/cloud/platform-cloud-config.js";
import type { CloudAccess, StoreContext } from "../store/context.js";
import { getProjectBoardPath } from "../store/paths.js";
import { FolderStore } from "../store/projects/folder-store.js";
import { ProjectRegistry } from "../store/projects/project-registry.js";
import { SessionManager } from "../store/sessions/session-manager.js";
import { readOnlyBoard } from "./read-only-board.js";

/** Reads nothing and starts nothing: every command makes its own, and the server one for its whole life. */
export function createServerContext(config: AppConfig): StoreContext {
  const registry = new ProjectRegistry(async () => config.cloud?.workersUrl);
  const slugs = new Map<string, string>();
  const boards = new Map<string, Promise<BoardStore>>();
  const sessions = new Map<string, SessionManager>();

  async function slugOf(project: string): Promise<string> {
    const known = slugs.get(project);
    if (known !== undefined) return known;
    const slug = (await registry.resolveSlug(project)) ?? project;
    slugs.set(project, slug);
    return slug;
  }

  async function isOnThisMachine(slug: string): Promise<boolean> {
    return (await registry.resolveSlug(slug)) !== null || (await exists(getProjectBoardPath(slug)));
  }

  function openBoard(slug: string): Promise<BoardStore> {
    const opening = import("../store/board/open-board-store.js").then(({ openBoardStore }) =>
      openBoardStore(slug, config),
    );
    return opening;
  }

  return {
    registry,
    folderStore: new FolderStore(),

    async getBoardManager(project) {
      const slug = await slugOf(project);
      const kept = boards.get(slug);
      if (kept) return kept;
      if (!(await isOnThisMachine(slug))) return readOnlyBoard(await openBoard(slug));
      return boards.get(slug) ?? openBoard(slug);
    },

    async evictBoardManager(project) {
      boards.delete(await slugOf(project));
    },

    async getSessionManager(project) {
      const slug = await slugOf(project);
      let manager = sessions.get(slug);
      if (!manager) {
        manager = new SessionManager(slug);
        sessions.set(slug, manager);
      }
      return manager;
    },

    config,
    getCloudConfig: () => cloudAccess(config),
  };
}

function cloudAccess(config: AppConfig): CloudAccess | null {
  const settings = platformCloudConfig(config);
  const workersUrl = settings?.workersUrl?.trim();
  const apiToken = settings?.apiToken?.trim();
  return settings?.enabled && workersUrl && apiToken ? { workersUrl, apiToken } : null;
}

async function exists(path: string): Promise<boolean> {
  try {
    await access(path);
    return true;
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}
