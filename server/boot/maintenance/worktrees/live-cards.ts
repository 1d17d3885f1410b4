import { TRASH_COLUMN } from "../../../../common/records/columns.js";
import { isTrashedForGood } from "../../../../common/trashed-for-good.js";
import type { ServerContext } from "../../../api/context.js";
import { readOwnCards } from "../../../store/board/read-own-cards.js";

/**
 * Returns the ids of a project's cards whose worktrees are still needed. Null if the board is empty or can't be read,
 * because its cards may then be lost.
 */
export async function collectLiveCardIds(ctx: ServerContext, slug: string): Promise<Set<string> | null> {
  const cards = await readOwnCards(ctx, slug);
  if (!cards?.length) return null;
  const now = Date.now();
  const live = cards.filter((card) => card.columnId !== TRASH_COLUMN || !isTrashedForGood(card, now));
  const sessions = await (await ctx.getSessionManager(slug)).list();
  // Include the cards in the project's local file. After the project has joined a team cloud, agents may still be
  // working on them.
  const stored = (await ctx.registry.getBoard(slug))?.cards ?? [];
  return new Set([...live.map(({ id }) => id), ...Object.keys(sessions), ...stored.map(({ id }) => id)]);
}
