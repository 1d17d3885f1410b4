import { TRASH_COLUMN } from "../../../../common/records/columns.js";
import { errorMessage, log, logWarning } from "../../../lib/log.js";
import { BoardManager } from "../../../store/board/board-manager.js";
import type { CloudBoardTimes } from "../../../store/board/cloud-board-client.js";
import { pushLocalBoard } from "../../../store/board/push-board.js";
import type { CloudAccess } from "../../../store/context.js";
import { moveAlone } from "./move-board.js";

/**
 * Sends the cards to the team cloud that were made here while their project's board there was out of reach: with the
 * cloud switched off, or set to another one. What could not be sent waits for the next try.
 */
export async function sendLateCards(
  slug: string,
  cloud: CloudAccess,
  times?: CloudBoardTimes,
): Promise<void> {
  await moveAlone(slug, async () => {
    try {
      const board = new BoardManager(slug);
      const late = (await board.getCards(undefined, { excludeColumns: [TRASH_COLUMN] })).filter(
        ({ awaitsCloud }) => awaitsCloud,
      );
      if (late.length === 0) return;
      const isWanted = ({ id }: { id: string }) => late.some((card) => card.id === id);
      const { failures } = await pushLocalBoard(slug, cloud, { isWanted, isInUse: true, times });
      // Sent once more, a card would come back after the team has deleted it.
      const sent = late.filter(
        ({ id, columnId }) =>
          !failures.some((what) => what.includes(id) || what.startsWith(`column ${columnId}:`)),
      );
      for (const { id } of sent) await board.updateCard(id, { awaitsCloud: undefined });
      if (sent.length > 0) {
        log("cloud", `sent ${sent.length} card(s) of ${slug} that were made without the team cloud`);
      }
      if (failures.length > 0) throw new Error(failures.join("; "));
    } catch (error) {
      logWarning("cloud", `cards of ${slug} wait for the team cloud: ${errorMessage(error)}`);
    }
  });
}
