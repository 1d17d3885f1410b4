import type { FocusReviewComment } from "../../../common/records/focus-session.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { FocusContext } from "../context.js";
import { asRefusal, focusSession } from "../guards.js";
import { reviewFeedbackText } from "./feedback.js";
import { placeComments } from "./placed-comments.js";

export interface ReviewMessage {
  sessionId: string;
  /** Defaults to all comments that haven't been sent. */
  ids?: readonly string[];
  target: { kind: "main" } | { kind: "child"; childId: string };
}

/** The ids of comments that are being sent. That can take until the agent has answered. */
const beingSent = new Set<string>();

/** Sends comments to an agent as one message. Leaves out those that are already being sent. */
export async function sendReview(ctx: FocusContext, message: ReviewMessage): Promise<{ sent: number }> {
  const { sessionId, ids } = message;
  const isWanted = ({ id, status }: FocusReviewComment) => (ids ? ids.includes(id) : status === "pending");
  const { reviewComments } = await focusSession(ctx, sessionId);
  const claimed = reviewComments.filter((comment) => isWanted(comment) && !beingSent.has(comment.id));
  for (const { id } of claimed) beingSent.add(id);
  try {
    const session = await focusSession(ctx, sessionId);
    // Leave out comments that another message has sent before we claimed them.
    const isUnsent = ({ id, sentAt }: FocusReviewComment) =>
      claimed.some((comment) => comment.id === id && comment.sentAt === sentAt);
    const comments = session.reviewComments.filter(isUnsent);
    if (comments.length === 0) throw new RpcError("BAD_REQUEST", "No comments to send");
    const text = reviewFeedbackText(await placeComments(session.workingProjectDir, comments));
    await deliver(ctx, message, session.runtime, text);
    const sent = comments.map(({ id }) => id);
    await (await ctx.getFocusStore()).markReviewSent(sessionId, sent);
    return { sent: sent.length };
  } finally {
    for (const { id } of claimed) beingSent.delete(id);
  }
}

async function deliver(
  ctx: FocusContext,
  { sessionId, target }: ReviewMessage,
  runtime: "claude" | "local",
  text: string,
): Promise<void> {
  const manager = await ctx.getFocusManager();
  await asRefusal<unknown>(() => {
    if (target.kind === "child") return manager.childQuery(sessionId, target.childId, text);
    return runtime === "local" ? manager.localChat(sessionId, text) : manager.injectText(sessionId, text);
  }, "Could not send the review");
}
