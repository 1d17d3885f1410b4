import { MADE_OF_TASK } from "../../../common/made-of-task.js";
import type { Card, LinkedTask } from "../../../common/records/board.js";
import { enhanceTaskPrompt, type RoughTask } from "../../agents/text-jobs/enhance-task-prompt.js";
import { logFailure } from "../../lib/log.js";
import type { ProjectBoard } from "../../store/board/board-store.js";

export interface CardToEnhance extends RoughTask {
  cardId: string;
}

/** The cards whose prompts this process is enhancing, or will enhance next. */
const underWay = new Set<string>();

/** Enhances the prompts one after another. Never throws. If a prompt can't be enhanced, the card keeps it as it is. */
export async function enhanceCards(board: ProjectBoard, cards: readonly CardToEnhance[]): Promise<void> {
  for (const { cardId } of cards) underWay.add(cardId);
  for (const { cardId, ...task } of cards) {
    const enhanced = await enhanceTaskPrompt(task).catch((error) => {
      logFailure("import", `enhance failed for card ${cardId}`, error);
      return null;
    });
    await settle(board, cardId, task.rawPrompt, enhanced?.enhancedPrompt).catch((error) =>
      logFailure("import", `could not store the prompt of card ${cardId}`, error),
    );
    underWay.delete(cardId);
  }
}

async function settle(board: ProjectBoard, cardId: string, raw: string, enhanced = ""): Promise<void> {
  const card = await board.getCard(cardId);
  if (!card?.linkedTask) return;
  // Keep what the user has written in the meantime.
  const isUntouched = card.prompt === raw && enhanced !== "";
  await board.updateCard(cardId, {
    ...(isUntouched && { prompt: `${MADE_OF_TASK}\n\n${enhanced}` }),
    linkedTask: withoutMark(card.linkedTask),
  });
}

const withoutMark = (link: LinkedTask): LinkedTask => ({ ...link, enhancePending: false });

/** Removes the marks of enhancements that were interrupted because the server stopped. */
export async function clearLostEnhancements(board: ProjectBoard): Promise<void> {
  const isLost = ({ id, linkedTask }: Readonly<Card>) => linkedTask?.enhancePending && !underWay.has(id);
  for (const { id, linkedTask } of (await board.getCards()).filter(isLost)) {
    if (linkedTask) await board.updateCard(id, { linkedTask: withoutMark(linkedTask) });
  }
}
