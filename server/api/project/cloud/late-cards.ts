import type { Card } from "../../../../common/records/board.js";
import { TRASH_COLUMN } from "../../../../common/records/columns.js";
import { errorMessage, log, logWarning } from "../../../lib/log.js";
import { BoardManager } from "../../../store/board/board-manager.js";
import type { CloudBoardTimes } from "../../../store/board/cloud-board-client.js";
import { markOutdated } from "../../../store/board/last-board.js";
import { pushLocalBoard } from "../../../store/board/push-board.js";
import type { CloudAccess } from "../../../store/context.js";
import { earlierBoard, withMoveLock } from "./move-board.js";

/** Projects that have nothing left to send. */
const settled = new Set<string>();

/**
 * Checks whether the team cloud has received everything that was changed on this machine while that cloud wasn't in
 * use.
 */
export const hasArrived = (slug: string): boolean => settled.has(slug);

/**
 * Makes later calls check all projects again. Called when the cloud is switched off or on, because new changes may have
 * to be sent then.
 */
export const expectLateCards = (): void => settled.clear();

function settle(slug: string): void {
  settled.add(slug);
  // The copy of the board may be from before the cloud was switched off. If it is switched off again, the user would see
  // that old board, with their new cards in the trash.
  markOutdated(slug);
}

/**
 * Sends the cards that were created or changed while the project's team cloud was switched off or replaced by another
 * one. What can't be sent waits for the next attempt.
 */
export async function sendLateCards(
  slug: string,
  cloud: CloudAccess,
  times?: CloudBoardTimes,
): Promise<void> {
  await withMoveLock(slug, async () => {
    try {
      const board = new BoardManager(slug);
      const marked = (await board.getCards()).filter(({ awaitsCloud }) => awaitsCloud);
      if (marked.length === 0) return settle(slug);
      const earlier = await earlierBoard(slug, cloud);
      // Don't send cards that were created and deleted here, because nobody else has seen them.
      const isWanted = ({ id, columnId }: Readonly<Card>) =>
        marked.some((card) => card.id === id) && (columnId !== TRASH_COLUMN || earlier.cards.has(id));
      const { failures } = await pushLocalBoard(slug, cloud, { isWanted, isInUse: true, earlier, times });
      // Note which cards were sent. If they were sent again, they would come back after the team has deleted them.
      const sent = marked.filter(
        ({ id, columnId }) =>
          !failures.some((what) => what.includes(id) || what.startsWith(`column ${columnId}:`)),
      );
      await board.noteArrived(sent);
      if (sent.length > 0) {
        log("cloud", `sent ${sent.length} card(s) of ${slug} that were changed without the team cloud`);
      }
      if (failures.length > 0) throw new Error(failures.join("; "));
      settle(slug);
    } catch (error) {
      logWarning("cloud", `cards of ${slug} wait for the team cloud: ${errorMessage(error)}`);
    }
  });
}
