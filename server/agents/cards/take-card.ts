import { BACKLOG_COLUMN, isInProgress } from "../../../common/records/columns.js";
import { logFailure } from "../../lib/log.js";
import { wholeBoard } from "../../store/board/whole-board.js";
import type { SessionPlace } from "../session/card-session.js";
import { moveWithSession } from "./move-with-session.js";

/**
 * Takes a shared card out of the backlog before its start, which takes a while: a teammate may be starting the same
 * cards. It goes back when `start` says that there is no agent, unless somebody has put it elsewhere meanwhile.
 */
export async function startTakenCard<Outcome>(
  { project, board, cardId }: SessionPlace,
  start: () => Promise<Outcome>,
  isStarted: (outcome: Outcome) => boolean,
): Promise<Outcome> {
  if (!project.cloudSynced) return start();
  await moveWithSession(board, cardId, "in-progress");
  let hasAgent = false;
  try {
    const outcome = await start();
    hasAgent = isStarted(outcome);
    return outcome;
  } finally {
    if (!hasAgent)
      await giveBack().catch((error) => logFailure("board", `${cardId} was not put back`, error));
  }

  async function giveBack(): Promise<void> {
    const card = await board.getCard(cardId);
    if (card && isInProgress(card.columnId)) await wholeBoard(board).moveCard(cardId, BACKLOG_COLUMN);
  }
}
