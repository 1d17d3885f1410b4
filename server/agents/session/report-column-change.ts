import type { Card } from "../../../common/records/board.js";
import { teamworkFlags } from "../../../common/teamwork-flags.js";
import type { AgentsContext } from "../context.js";

/**
 * Updates the card's Teamwork task after a move, if the project's settings say so. `card` is as it was before the move.
 */
export async function reportColumnChange(
  ctx: Pick<AgentsContext, "registry" | "teamwork">,
  slug: string,
  card: Readonly<Card>,
  toColumnId: string,
): Promise<void> {
  const project = await ctx.registry.get(slug);
  if (!project || !teamworkFlags(project).stageSync) return;
  await ctx.teamwork
    .applyTeamworkColumnTransition({ card, project, fromColumnId: card.columnId, toColumnId })
    .catch(() => undefined);
}
