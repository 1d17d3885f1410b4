import { isInProgress } from "../../../common/records/columns.js";
import { logFailure } from "../../lib/log.js";
import { wholeBoard } from "../../store/board/whole-board.js";
import type { AgentsContext } from "../context.js";
import type { CardSession } from "../session/card-session.js";
import { otherOwnerOf } from "../session/primary-stamp.js";
import { moveWithSession } from "./move-with-session.js";

/**
 * Shows on the board that an agent comes to a card, before its folder is made: that takes a while, and a teammate may be
 * starting the same card. Gives what takes it back where no agent comes, unless somebody has changed it meanwhile.
 */
export async function takeCard(
  ctx: Pick<AgentsContext, "getCloudConfig">,
  { board, card }: CardSession,
): Promise<() => Promise<void>> {
  const { id, columnId } = card;
  if (isInProgress(columnId)) return async () => undefined;
  const move = () => moveWithSession(board, id, "in-progress");
  await move().catch(move);
  return async () => {
    try {
      const now = await board.getCard(id);
      if (!now || !isInProgress(now.columnId) || (await otherOwnerOf(ctx, now))) return;
      await wholeBoard(board).moveCard(id, columnId);
    } catch (error) {
      logFailure("board", `${id} was not put back`, error);
    }
  };
}
