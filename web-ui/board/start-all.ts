import { BACKLOG_COLUMN } from "../../common/records/columns.js";
import { confirmDialog } from "../kit/dialog-queue.js";
import { errorSentence } from "../kit/error-sentence.js";
import { longCall, server } from "../kit/rpc.js";
import { showToast } from "../kit/toast-store.js";
import { refreshCards } from "../shell/cards/card-lists.js";
import type { ListedCard } from "../shell/cards/types.js";
import { askToAllow, repeatOnceAllowed } from "../shell/refusal.js";
import { runOnceAtATime, useIsUnderWay } from "../shell/under-way.js";
import { StartAllResults } from "./project/start-all-results.js";

const workName = (slug: string) => `start all ${slug}`;

/**
 * Starts the whole backlog, unless that is already running. A notice shows the result, wherever the user is by then.
 */
async function startAll(slug: string): Promise<void> {
  await runOnceAtATime(workName(slug), async () => {
    try {
      const answer = await repeatOnceAllowed(() => server.session.startAll.mutate({ slug }, longCall));
      // A notice about skipped cards stays open. It needs a key, so that the next start, which may start these cards,
      // can replace it. Other notices disappear by themselves.
      const toast: typeof showToast = (text, tone, options) =>
        showToast(text, tone, { ...options, key: options?.sticky ? workName(slug) : undefined });
      StartAllResults(answer, { toast, askToAllow });
      void refreshCards();
    } catch (error) {
      showToast(errorSentence(error, "Failed to start backlog tasks."), "error", {
        sticky: true,
        key: workName(slug),
      });
    }
  });
}

/** Starts all cards in the backlog, if there are any. Asks first if a search or the owner filter hides some of them. */
export async function startBacklog(
  slug: string,
  cards: readonly ListedCard[] = [],
  shown: readonly ListedCard[] = [],
): Promise<void> {
  const count = backlogCount(cards);
  const hidden = count - backlogCount(shown);
  if (count > 0 && (hidden === 0 || (await confirmHidden(slug, count, hidden)))) await startAll(slug);
}

function backlogCount(cards: readonly ListedCard[]): number {
  return cards.filter(({ columnId }) => columnId === BACKLOG_COLUMN).length;
}

async function confirmHidden(slug: string, count: number, hidden: number): Promise<boolean> {
  const all = count === 1 ? "the only backlog task" : `all ${count} backlog tasks`;
  const which =
    count === 1
      ? "It is"
      : hidden === count
        ? "All of them are"
        : `${hidden} of them ${hidden === 1 ? "is" : "are"}`;
  const options = {
    title: "Start hidden tasks",
    confirmLabel: `Start ${count === 1 ? "it" : `all ${count}`}`,
  };
  const answer = await runOnceAtATime(`ask to ${workName(slug)}`, () =>
    confirmDialog(`Start ${all}? ${which} hidden.`, options),
  );
  return answer === true;
}

export function useIsStartingAll(slug: string): boolean {
  return useIsUnderWay(workName(slug));
}
