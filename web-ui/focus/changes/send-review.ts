/*
 * Sends or clears a session's review comments on the server and reports the outcome in toasts.
 * Both actions run under a key made of a verb and the session id, and the two hooks watch the same
 * keys, so the strings must match in pairs. Failures end in a toast, so callers can ignore the
 * returned promise.
 */
import { counted } from "../../kit/counted.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import type { ReviewTarget } from "../workspace/focus-workspace-view.js";

/**
 * Sends the pending comments to an agent, and shows the error if that fails, for example because the agent is asking
 * the user something.
 */
export async function sendReview(sessionId: string, target: ReviewTarget): Promise<void> {
  const { kind } = target;
  await runOnceAtATime(`review ${sessionId}`, () =>
    act(sessionId, "send the review", async () => {
      // The label is only for the toast, so the server gets just the kind and, for a side chat,
      // its id.
      const to = kind === "main" ? { kind } : { kind, childId: target.childId };
      const { sent } = await server.focus.review.send.mutate({ sessionId, target: to }, longCall);
      showToast(
        `Sent ${counted(sent, "comment")} to ${kind === "main" ? "Claude" : target.label}`,
        "success",
      );
    }),
  );
}

export function useIsSendingReview(sessionId: string): boolean {
  return useIsUnderWay(`review ${sessionId}`);
}

export async function clearSent(sessionId: string): Promise<void> {
  await runOnceAtATime(`clear ${sessionId}`, () =>
    act(sessionId, "clear sent comments", () => server.focus.review.clearSent.mutate({ sessionId })),
  );
}

export function useIsClearing(sessionId: string): boolean {
  return useIsUnderWay(`clear ${sessionId}`);
}

async function act(sessionId: string, what: string, call: () => Promise<unknown>): Promise<void> {
  try {
    await call();
  } catch (error) {
    showToast(`Could not ${what}: ${errorSentence(error)}`, "error");
  } finally {
    // Runs after a failure too, and is awaited, so the action counts as finished only once the
    // list has been invalidated.
    await pageCache.focus.review.list.invalidate({ sessionId });
  }
}
