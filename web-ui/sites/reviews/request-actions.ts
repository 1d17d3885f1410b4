import type { ReviewComment } from "../../../common/reviews/comment.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";
import { refusalCode } from "../../shell/refusal.js";
import { sendText } from "../../shell/send-text.js";
import { runOnceAtATime } from "../../shell/under-way.js";
import { keepUnsentText, unsentText } from "../../shell/unsent-text.js";
import { openBoardCard } from "../../shell/window-events.js";
import { clientKeyOf, closingSummary, mergingSummary } from "./inbox-rules.js";
import { inbox, select } from "./inbox-state.js";

/** The actions in this file continue when the user leaves the screen, and still report their result. */

export const requestWorkPrefix = (id: string) => `review request ${id} `;
export const convertName = (id: string) => `review convert ${id}`;
export const CLOSING = "review bulk close";
export const MERGING = "review bulk merge";

/** The pause between two requests when many are closed at once, so that the team cloud isn't overloaded. */
const PAUSE_MS = 120;

export const unsentReplyKey = (id: string) => `review request reply ${id}`;

const refreshRequests = () => pageCache.review.invalidate();

const threadOf = (request: ReviewComment) => ({
  projectSlug: request.project_slug,
  clientSlug: clientKeyOf(request),
  designCardId: request.design_card_id,
  version: request.version,
});

export type Reply = "send" | "send-close" | "noted";

/** Sends a reply, and closes the request if `kind` says so. A reply that has arrived is never sent again. */
export function replyTo(request: ReviewComment, kind: Reply): void {
  const { id, page_url: pageUrl } = request;
  const textKey = unsentReplyKey(id);
  const typed = kind === "noted" ? "Noted" : unsentText(textKey);
  void runOnceAtATime(requestWorkPrefix(id) + kind, async () => {
    let hasArrived = false;
    await sendText({
      name: textKey,
      textKey,
      typed,
      failure: "Couldn't send that",
      async send(body) {
        await server.review.reply.mutate({ ...threadOf(request), body, threadRootId: id, pageUrl }, longCall);
        hasArrived = true;
      },
    });
    if (!hasArrived) {
      // Read the list again, because it shows the reply if only the response was lost.
      void refreshRequests();
      return;
    }
    if (kind === "send") showToast("Reply sent.", "success");
    else await closeAfterReply(id);
    if (inbox.get().replyTo === id && !unsentText(textKey)) inbox.change({ replyTo: null });
    await refreshRequests();
  });
}

async function closeAfterReply(id: string): Promise<void> {
  try {
    await server.review.resolve.mutate({ id, status: "resolved" }, longCall);
    showToast("Replied and closed.", "success");
  } catch (error) {
    showToast(`Reply sent, but not closed: ${errorSentence(error)}`, "error");
  }
}

export function setRequestStatus({ id }: ReviewComment, status: ReviewComment["status"]): void {
  void runOnceAtATime(requestWorkPrefix(id) + status, async () => {
    try {
      await server.review.resolve.mutate({ id, status }, longCall);
      showToast(status === "resolved" ? "Closed." : "Reopened.", "success");
      await refreshRequests();
    } catch (error) {
      showToast(errorSentence(error, "Couldn't change that"), "error");
      void refreshRequests();
    }
  });
}

/** Unselects a removed request, deletes the reply that was typed for it, and reads the lists again. */
export async function forgetRequest(id: string): Promise<void> {
  select([id], false);
  keepUnsentText(unsentReplyKey(id), "");
  if (inbox.get().replyTo === id) inbox.change({ replyTo: null });
  await refreshReviews();
}

export async function refreshReviews(): Promise<void> {
  await Promise.all([pageCache.review.invalidate(), pageCache.reviewSites.invalidate()]);
}

interface MadeCard {
  slug: string;
  cardId: string;
}

/**
 * Opens the new card if the user is still on the screen. Otherwise shows a notice, because creating the card may have
 * taken minutes.
 */
function openMadeCard({ slug, cardId }: MadeCard, text: string, isShown: () => boolean): void {
  const open = () => openBoardCard(slug, cardId);
  if (!isShown()) {
    showToast(text, "success", { sticky: true, actions: [{ label: "Open the task", run: open }] });
    return;
  }
  showToast(text, "success");
  open();
}

export function convertRequest(request: ReviewComment, isShown: () => boolean): void {
  const { id } = request;
  void runOnceAtATime(convertName(id), async () => {
    try {
      const input = { ...threadOf(request), threadId: id };
      const card = await server.review.convertToCard.mutate(input, longCall);
      const known = isShown() ? "Already a task — opening it." : "Already a task.";
      const text = card.deduped ? known : "Task created on the board.";
      openMadeCard(card, text, isShown);
    } catch (error) {
      showToast(errorSentence(error, "Couldn't convert to a task"), "error");
    }
  });
}

export function mergeRequests(requests: readonly ReviewComment[], isShown: () => boolean): void {
  if (requests.length === 0) return;
  void runOnceAtATime(MERGING, async () => {
    try {
      const threads = requests.map((request) => ({ ...threadOf(request), threadId: request.id }));
      const { cards } = await server.review.convertThreadsToCard.mutate({ threads }, longCall);
      select(
        requests.map(({ id }) => id),
        false,
      );
      const [first] = cards;
      if (first) openMadeCard(first, mergingSummary(cards), isShown);
    } catch (error) {
      showToast(errorSentence(error, "Couldn't merge into a task"), "error");
    }
  });
}

export async function closeRequests(asked: readonly string[]): Promise<void> {
  const comments = `${asked.length} comment${asked.length === 1 ? "" : "s"}`;
  const question = `Close ${comments} without replying?\n\nThe client sees them closed with no answer. Reopening is one at a time.`;
  if (
    !(await confirmDialog(question, {
      title: "Close without replying",
      confirmLabel: "Close comments",
      danger: true,
    }))
  )
    return;
  await runOnceAtATime(CLOSING, async () => {
    // Skip requests that a colleague has closed while the user was being asked.
    const ids = asked.filter((id) => inbox.get().selected.has(id));
    const failures: { id: string; sentence: string }[] = [];
    for (const [index, id] of ids.entries()) {
      if (index > 0) await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
      try {
        await server.review.resolve.mutate({ id, status: "resolved" }, longCall);
        select([id], false);
      } catch (error) {
        const code = refusalCode(error);
        const sentence = errorSentence(error);
        // If the request was removed in the meantime, closing it hasn't failed, because it is no longer open.
        if (code === "NOT_FOUND") select([id], false);
        else failures.push({ id, sentence });
        // Stop if the team cloud doesn't answer, because it won't answer for the other requests either.
        if (code !== "TIMEOUT") continue;
        failures.push(...ids.slice(index + 1).map((left) => ({ id: left, sentence })));
        break;
      }
    }
    if (ids.length === 0) return;
    const { text, tone } = closingSummary(ids.length - failures.length, failures);
    showToast(text, tone);
    await refreshRequests();
  });
}
