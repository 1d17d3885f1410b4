import type { AppConfig } from "../../common/records/config.js";
import type { ServerContext } from "../../server/api/context.js";
import { createServerContext } from "../../server/boot/create-server-context.js";
import { createToolServer, serveStdio } from "../tool-server.js";
import { callMarrowbyCardTool, MARROWBY_CARD_TOOLS, type MarrowbyCardStore } from "./card-tools.js";

/**
 * Lets a card's agent name the ticket that it works on, and draft its time entry and comment. The agent can't log the
 * time or post the comment itself.
 */
export function runMarrowbyCardMcp(slug: string, cardId: string, config: AppConfig): Promise<void> {
  const store = createMarrowbyCardStore(slug, cardId, config);
  return serveStdio(
    createToolServer({
      name: "plenara-marrowby-card",
      version: "1.0.0",
      tools: MARROWBY_CARD_TOOLS,
      call: (name, args) => callMarrowbyCardTool(store, name, args),
    }),
  );
}

/** Uses the data directory directly, so that it works without the server. */
export function createMarrowbyCardStore(slug: string, cardId: string, config: AppConfig): MarrowbyCardStore {
  const context: ServerContext = createServerContext(config);
  const now = () => new Date().toISOString();
  return {
    async setTicket(marrowbyIssueKey, marrowbyIssueTitle) {
      const board = await context.getBoardManager(slug);
      await board.updateCard(cardId, { marrowbyIssueKey, marrowbyIssueTitle });
    },
    async setDraft(description, tagIds) {
      const sessions = await context.getSessionManager(slug);
      return sessions.setTimeLogDraft(cardId, { description, tagIds, updatedAt: now() });
    },
    async setCommentDraft(text) {
      const sessions = await context.getSessionManager(slug);
      return sessions.setTicketCommentDraft(cardId, { text, updatedAt: now() });
    },
  };
}
