import { showToast } from "../../kit/toast-store.js";
import type { ApproveResult } from "../../shell/cards/types.js";
import { finishCard } from "../../shell/completion/finish-card.js";
import { completionOutcome } from "../../shell/completion/outcome.js";
import { pageCache } from "../../shell/page-cache.js";
import type { CardOf } from "./chat/replies.js";

/** Completes a chat's card. `publish` is called if the user wants to publish the chat's pages first. */
export async function finishChat({ slug, cardId }: CardOf, publish?: () => unknown): Promise<void> {
  const report = (result: ApproveResult) => {
    // Only report a completion without problems here. For all others, a notice shows what the user can do.
    if (completionOutcome(result)) return false;
    showToast(finishedText(result), "success");
    return true;
  };
  await finishCard(slug, cardId, report, publish);
  void pageCache.coworker.sessionStatus.invalidate({ slug, cardId });
}

/** Mentions the merge only if there was one, because most chats have nothing to merge. */
export function finishedText(result: ApproveResult): string {
  const isPushed = result.ok && result.push?.state === "pushed";
  return `Finished: ${isPushed ? "work merged and pushed, " : ""}card moved to Done.`;
}
