import type { Card } from "../../../common/records/board.js";
import { IN_PROGRESS_COLUMN } from "../../../common/records/columns.js";
import { teamworkFlags } from "../../../common/teamwork-flags.js";
import { errorMessage, log } from "../../lib/log.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { moveWithSession } from "../cards/move-with-session.js";
import type { AgentsContext } from "../context.js";

/** Whether the card got there. The session goes on without: the server's upkeep moves the card later. */
export async function moveCardToInProgress(board: ProjectBoard, cardId: string): Promise<boolean> {
  const move = () => moveWithSession(board, cardId, IN_PROGRESS_COLUMN);
  try {
    await move().catch(move);
    return true;
  } catch (error) {
    const place = "leaving the column for maintenance to heal";
    log("session", `moveCard(${cardId}, in-progress) failed twice; ${place}: ${errorMessage(error)}`, "warn");
    return false;
  }
}

/** Lets the card's Teamwork task follow, where the project wants that. The card is as it was before the move. */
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
