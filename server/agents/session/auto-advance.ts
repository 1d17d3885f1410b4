import { BACKLOG_COLUMN } from "../../../common/records/columns.js";
import { errorMessage, log, logWarning } from "../../lib/log.js";
import type { AgentsContext } from "../context.js";
import { startSession } from "./start-session.js";

/** Starts the cards that waited for one that has just reached Done. Never fails, and nobody waits for it. */
export async function autoAdvanceDependents(
  ctx: AgentsContext,
  slug: string,
  doneCardId: string,
): Promise<void> {
  try {
    const board = await ctx.getBoardManager(slug);
    for (const { from, to: cardId } of await board.getDependencies()) {
      if (from !== doneCardId || (await board.getCard(cardId))?.columnId !== BACKLOG_COLUMN) continue;
      try {
        await startSession(ctx, { slug, cardId });
      } catch (error) {
        // Most of them wait for another card as well.
        log("auto-advance", `${cardId} not started yet: ${errorMessage(error)}`);
      }
    }
  } catch (error) {
    logWarning("auto-advance", `failed for ${doneCardId}: ${errorMessage(error)}`);
  }
}
