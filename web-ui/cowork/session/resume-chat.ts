/*
 * Resumes a chat, or starts it if it has no conversation, and then has its status loaded again.
 * The name made from the card's id connects the run with `useIsResumingChat`, which components use
 * to see that it is under way.
 */
import { COWORK_BASE_REF } from "../../../common/cowork/cowork-project.js";
import { showToast } from "../../kit/toast-store.js";
import { resumeCard } from "../../shell/cards/resume-card.js";
import { startCard } from "../../shell/cards/start-card.js";
import { pageCache } from "../../shell/page-cache.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import type { CardOf } from "./chat/replies.js";
import type { TranscriptReader } from "./chat/transcript-reader.js";

const resumeName = (cardId: string) => `resume chat ${cardId}`;

/** Continues a chat. If its first start was refused, there is no conversation yet, so this starts it. */
export async function resumeChat({ slug, cardId }: CardOf, reader: TranscriptReader): Promise<void> {
  await runOnceAtATime(resumeName(cardId), async () => {
    // Both must finish before the choice below, because an empty `file` only means something once
    // the transcript has been read. A card that can't be fetched becomes null, which leads to
    // `resumeCard`.
    const [card] = await Promise.all([
      pageCache.board.getCard.fetch({ slug, cardId }).catch(() => null),
      reader.readToEnd(),
    ]);
    const isNew = card?.baseRef === COWORK_BASE_REF && reader.transcript.get().file === "";
    const isThere = await (isNew ? startCard({ slug, cardId }) : resumeCard(slug, cardId));
    if (isThere && !isNew) showToast("Session resumed.", "success");
    // Otherwise the chat would still look paused.
    await pageCache.coworker.sessionStatus.invalidate({ slug, cardId });
  });
}

export function useIsResumingChat(cardId: string): boolean {
  return useIsUnderWay(resumeName(cardId));
}
