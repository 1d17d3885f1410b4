import type { Card } from "../../../../common/records/board.js";
import { isInProgress, REVIEW_COLUMN } from "../../../../common/records/columns.js";
import type { SessionRecord } from "../../../../common/records/session.js";
import { ownerOf, takenOverBy } from "../../../agents/cards/card-owner.js";
import { writeName } from "../../../agents/cards/write-owner.js";
import type { ServerContext } from "../../../api/context.js";
import { noteEndedAgent } from "../../../store/sessions/ended-agents.js";

/**
 * What the name on a shared card asks of the machine that has its session; null for nothing. It is written again when
 * somebody has cleared it, or the card would seem free. When a colleague's agent works on it too, the user here is told.
 */
export function findOwnerTask(
  ctx: Pick<ServerContext, "terminalManager" | "getBoardManager" | "getSessionManager">,
  slug: string,
  { taskId, takenAs, toldOfOther, workspacePath }: Readonly<SessionRecord>,
  card: Readonly<Card>,
): (() => Promise<void>) | null {
  if (!takenAs?.length || !(isInProgress(card.columnId) || card.columnId === REVIEW_COLUMN)) return null;
  const own = takenAs.at(-1);
  if (own && !ownerOf(card)) {
    return async () => {
      const board = await ctx.getBoardManager(slug);
      const now = await board.getCard(taskId);
      if (now && !ownerOf(now)) await writeName(board, taskId, own);
    };
  }
  const startedBy = takenOverBy(card, takenAs)?.name;
  if (!startedBy || startedBy === toldOfOther || !ctx.terminalManager.isAlive(taskId)) return null;
  return async () => {
    await noteEndedAgent(slug, { cardId: taskId, title: card.title || taskId, workspacePath, startedBy });
    await (await ctx.getSessionManager(slug)).setToldOfOther(taskId, startedBy);
  };
}
