import type { AppConfig } from "../../common/records/config.js";
import type { ProjectSlug } from "../../common/records/project.js";
import { TerminalManager } from "../agents/terminal/terminal-manager.js";
import type { ServerContext } from "../api/context.js";
import { followCardChanges } from "../integrations/follow-card-changes.js";
import { signatureOf } from "../lib/atomic-write.js";
import { once } from "../lib/once.js";
import { activeSessionCards, expireCardsOnChange } from "../store/board/active-session-cards.js";
import type { BoardStore } from "../store/board/board-store.js";
import { platformCloudConfig, usableCloud } from "../store/cloud/platform-cloud-config.js";
import { getDataDir, getProjectBoardPath } from "../store/paths.js";
import { FolderStore } from "../store/projects/folder-store.js";
import { ProjectRegistry } from "../store/projects/project-registry.js";
import { SessionManager } from "../store/sessions/session-manager.js";
import { createFocusServices } from "./focus-services.js";
import { readOnlyBoard } from "./read-only-board.js";
import { createServices } from "./services.js";

/** Only for tests, which put cards directly on a board. All other code should use the type `ServerContext`. */
export interface OpenedContext extends ServerContext {
  getBoardManager(slug: ProjectSlug): Promise<BoardStore>;
}

/**
 * Creates the context without reading or starting anything. The server has one for its whole life, and each command of
 * the command line creates its own.
 */
export function createServerContext(config: AppConfig): OpenedContext {
  const services = createServices(config, () => context);
  const { ticketSync, timeAutoLog } = services;
  const registry = new ProjectRegistry(async () => config.cloud?.workersUrl);
  const boards = new Map<string, Promise<BoardStore>>();
  const sessions = new Map<string, SessionManager>();

  async function isOnThisMachine(slug: string): Promise<boolean> {
    if ((await registry.resolveSlug(slug)) !== null) return true;
    return (await signatureOf(getProjectBoardPath(slug))) !== null;
  }

  async function openBoard(slug: string): Promise<BoardStore> {
    const { openBoardStore } = await import("../store/board/open-board-store.js");
    const store = expireCardsOnChange(await openBoardStore(slug, config));
    // Every change of a card passes through here, so that its ticket and its hours are updated.
    return followCardChanges(store, slug, {
      cardMoved(...move) {
        ticketSync.cardMoved(...move);
        timeAutoLog.cardPut(...move);
      },
      ticketLinked: (...card) => ticketSync.ticketLinked(...card),
      cardDeleted: (...card) => ticketSync.cardDeleted(...card),
    });
  }

  /**
   * Opens a board only once, even for several callers at the same time. Forgets it if the next attempt may succeed:
   * after an error, or if the user was signed out.
   */
  function keepBoard(slug: string): Promise<BoardStore> {
    const opening = openBoard(slug);
    boards.set(slug, opening);
    const forget = () => {
      if (boards.get(slug) === opening) boards.delete(slug);
    };
    opening.then((board) => board.signedOut && forget(), forget);
    return opening;
  }

  const context: OpenedContext = {
    ...services,
    ...createFocusServices(() => context),
    terminalManager: new TerminalManager(),
    port: 0,
    registry,
    folderStore: new FolderStore(),

    async getBoardManager(slug) {
      if (!boards.has(slug) && !(await isOnThisMachine(slug))) return readOnlyBoard(await openBoard(slug));
      return boards.get(slug) ?? keepBoard(slug);
    },

    async evictBoardManager(slug) {
      boards.delete(slug);
      activeSessionCards.invalidate(slug);
    },

    async getSessionManager(slug) {
      const manager = sessions.get(slug) ?? new SessionManager(slug);
      sessions.set(slug, manager);
      return manager;
    },

    config,
    getCloudConfig: () => usableCloud(platformCloudConfig(config)),

    getCoworkerStore: once(async () => {
      const { CoworkerStore } = await import("../store/cowork/coworker-store.js");
      return new CoworkerStore(getDataDir());
    }),
    getCoworkerProjectStore: once(async () => {
      const { CoworkerProjectStore } = await import("../store/cowork/coworker-project-store.js");
      return new CoworkerProjectStore(getDataDir());
    }),
  };
  return context;
}
