import { BACKLOG_COLUMN } from "../../common/records/columns.js";
import { errorSentence } from "../kit/error-sentence.js";
import { longCall, server } from "../kit/rpc.js";
import { showToast } from "../kit/toast-store.js";
import { refreshCards } from "../shell/cards/card-lists.js";
import type { ListedCard } from "../shell/cards/types.js";
import { showFolderTrustPrompt } from "../shell/folder-trust-prompt.js";
import { onceAtATime, useIsUnderWay } from "../shell/under-way.js";
import { StartAllResults } from "./project/start-all-results.js";

const workName = (slug: string) => `start all ${slug}`;

/** Starts the whole backlog, once at a time, and tells how it went wherever the user is by then. */
export async function startAll(slug: string): Promise<void> {
  await onceAtATime(workName(slug), async () => {
    try {
      const answer = await server.session.startAll.mutate({ slug }, longCall);
      StartAllResults(answer, { toast: showToast, requestFolderTrust: showFolderTrustPrompt });
      void refreshCards();
    } catch (error) {
      showToast(errorSentence(error, "Failed to start backlog tasks."), "error", { sticky: true });
    }
  });
}

/** Nothing happens while there is nothing to start. */
export function startBacklog(slug: string, cards: readonly ListedCard[] | undefined): void {
  if (cards?.some(({ columnId }) => columnId === BACKLOG_COLUMN)) void startAll(slug);
}

export function useIsStartingAll(slug: string): boolean {
  return useIsUnderWay(workName(slug));
}
