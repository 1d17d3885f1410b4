import type { Card } from "../../../../common/records/board.js";
import { TRASH_COLUMN } from "../../../../common/records/columns.js";
import { errorMessage, log, logWarning } from "../../../lib/log.js";
import { BoardManager } from "../../../store/board/board-manager.js";
import type { CloudBoardTimes } from "../../../store/board/cloud-board-client.js";
import { pushLocalBoard } from "../../../store/board/push-board.js";
import type { CloudAccess } from "../../../store/context.js";
import { earlierBoard, moveAlone } from "./move-board.js";

/** Projects of which nothing waits any more. */
const settled = new Set<string>();

/** Whether all that was changed here without the team cloud has arrived there. */
export const hasArrived = (slug: string): boolean => settled.has(slug);

/** The cloud is switched off, or on again: what is changed from now on has yet to be sent. */
export const expectLateCards = (): void => settled.clear();

/**
 * Sends to the team cloud what was made and changed here while a project's board there was out of reach: with the cloud
 * switched off, or set to another one. What could not be sent waits for the next try.
 */
export async function sendLateCards(
  slug: string,
  cloud: CloudAccess,
  times?: CloudBoardTimes,
): Promise<void> {
  await moveAlone(slug, async () => {
    try {
      const board = new BoardManager(slug);
      const marked = (await board.getCards()).filter(({ awaitsCloud }) => awaitsCloud);
      if (marked.length === 0) return void settled.add(slug);
      const earlier = await earlierBoard(slug, cloud);
      // What was made and thrown away here, nobody else has seen.
      const isWanted = ({ id, columnId }: Readonly<Card>) =>
        marked.some((card) => card.id === id) && (columnId !== TRASH_COLUMN || earlier.cards.has(id));
      const { failures } = await pushLocalBoard(slug, cloud, { isWanted, isInUse: true, earlier, times });
      // Sent once more, a card would come back after the team has deleted it.
      const sent = marked.filter(
        ({ id, columnId }) =>
          !failures.some((what) => what.includes(id) || what.startsWith(`column ${columnId}:`)),
      );
      await board.noteArrived(sent);
      if (sent.length > 0) {
        log("cloud", `sent ${sent.length} card(s) of ${slug} that were changed without the team cloud`);
      }
      if (failures.length > 0) throw new Error(failures.join("; "));
      settled.add(slug);
    } catch (error) {
      logWarning("cloud", `cards of ${slug} wait for the team cloud: ${errorMessage(error)}`);
    }
  });
}
