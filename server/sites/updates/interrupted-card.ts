import type { Card } from "../../../common/records/board.js";
import type { SitesContext } from "../context.js";
import { deleteIncompleteCard, PLACEHOLDER } from "./create-update-card.js";

/** A request for a card on which a server was working when it was killed. */
export interface InterruptedUpdate {
  siteId: string;
  title: string;
  instructions: string;
  /** The card was created between these times. */
  startedAt: Date;
  killed: Date;
}

/**
 * Returns the card if it is complete, so that nobody creates a second one. Otherwise deletes what is left of it and
 * returns null.
 */
export async function recoverInterruptedCard(
  ctx: SitesContext,
  slug: string,
  { siteId, title, instructions, startedAt, killed }: InterruptedUpdate,
): Promise<Readonly<Card> | null> {
  const project = await ctx.registry.get(slug);
  const board = await ctx.getBoardManager(slug);
  const made = (await board.getCards()).filter((card) => {
    const at = Date.parse(card.createdAt);
    return card.title === title && at >= startedAt.getTime() && at < killed.getTime();
  });
  const whole = made.find((card) => card.siteId === siteId && card.prompt.includes(instructions));
  if (whole) return whole;
  for (const card of made)
    if (project && !card.siteId && card.prompt === PLACEHOLDER)
      await deleteIncompleteCard(ctx, board, project.repoPath, card);
  return null;
}
