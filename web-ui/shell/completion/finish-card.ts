import { longCall, server } from "../../kit/rpc.js";
import { refreshCards } from "../cards/card-lists.js";
import type { ApproveInput, ApproveResult } from "../cards/types.js";
import { repeatOnceAllowed } from "../refusal.js";
import { runOnceAtATime, useIsUnderWay } from "../under-way.js";
import { settleCompletion } from "./complete-card.js";
import { whileCompleting } from "./completing.js";
import { showCompletionFailure } from "./handle-outcome.js";
import { confirmUnpublished } from "./publish-gate.js";

const finishName = (cardId: string) => `finish ${cardId}`;

/**
 * Publishes the card's branch, then completes the card. Reports the outcome even if the user has gone to another
 * screen.
 */
export async function finishCard(
  slug: string,
  taskId: string,
  /** Shows the outcome on the caller's own screen. If it returns false, a notice shows the outcome instead. */
  onResult: (result: ApproveResult, input: ApproveInput) => boolean,
  /** Called if the user wants to publish the change first. Defaults to the publish dialog. */
  publish?: () => unknown,
): Promise<void> {
  await whileCompleting({ slug, taskId }, () =>
    runOnceAtATime(finishName(taskId), async () => {
      if (!(await confirmUnpublished(slug, taskId, publish))) return;
      try {
        const result = await repeatOnceAllowed(() =>
          server.session.finish.mutate({ slug, taskId }, longCall),
        );
        await settleCompletion(result, { slug, taskId }, onResult);
      } catch (error) {
        showCompletionFailure(error, { slug, taskId }, "Failed to finish");
        void refreshCards();
      }
    }),
  );
}

export function useIsFinishing(cardId: string): boolean {
  return useIsUnderWay(finishName(cardId));
}
