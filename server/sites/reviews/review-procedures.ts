/*
 * Reads and answers the comments of a reviewed design version in the team cloud, and starts agent
 * sessions from them. When threads are applied, their comments are fetched afresh, narrowed to the
 * chosen threads, turned into a prompt and passed to a new session. Nothing is kept here between
 * calls.
 */
import type { ReviewComment } from "../../../common/reviews/comment.js";
import { isLiveSiteRequest } from "../../../common/reviews/live-site.js";
import { threadComments } from "../../../common/reviews/threads.js";
import type { AgentsContext } from "../../agents/context.js";
import { startSession } from "../../agents/session/start-session.js";
import { RpcError } from "../../lib/rpc-error.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import { addComment, commentsOf, type NewComment, type ReviewedVersion } from "./review-cloud.js";
import { reviewCommentsPrompt } from "./revision-prompt.js";

export async function reviewComments(ctx: AgentsContext, version: ReviewedVersion): Promise<ReviewComment[]> {
  return commentsOf(requireCloud(ctx), version);
}

export async function replyToReview(ctx: AgentsContext, reply: NewComment): Promise<unknown> {
  return addComment(requireCloud(ctx), reply);
}

interface AppliedThreads {
  designCardId: string;
  threadCount: number;
  revisionPrompt: string;
}

/** Starts a session in which the design's agent applies the comments of some threads. */
export async function applyThreads(
  ctx: AgentsContext,
  { threadIds, ...asked }: ReviewedVersion & { threadIds: string[] },
): Promise<AppliedThreads> {
  const { designCardId, version } = asked;
  // Checked first, so a live site request is refused before the cloud is asked or a session
  // starts.
  if (isLiveSiteRequest(designCardId)) {
    const sentence = "A live site request has no design to revise. Convert it to a task instead.";
    throw new RpcError("BAD_REQUEST", sentence);
  }
  const all = await reviewComments(ctx, asked);
  const comments = threadComments(all, threadIds);
  // Without this check a session would start with a prompt that contains no comment.
  if (comments.length === 0) {
    throw new RpcError("BAD_REQUEST", "No review comments found for the selected threads.");
  }
  const revisionPrompt = reviewCommentsPrompt({ version, comments });
  await startSession(ctx, {
    slug: asked.projectSlug,
    cardId: designCardId,
    promptOverride: revisionPrompt,
    revision: { threadIds },
  });
  // Counts only chosen threads that have comments, each once. If "a" has comments and "gone" has
  // none, ["a", "a", "gone"] leaves ["a", "a"], and the set makes the count 1.
  const found = threadIds.filter((id) => threadComments(comments, [id]).length > 0);
  return { designCardId, threadCount: new Set(found).size, revisionPrompt };
}
