/*
 * Sets a thread's status in the team cloud and, once a design's thread is resolved, records its
 * words as feedback on that design. The caller gets the cloud's answer as soon as the status is
 * set, while the recording goes on in the background.
 */
import { isLiveSiteRequest } from "../../../common/reviews/live-site.js";
import { threadComments } from "../../../common/reviews/threads.js";
import { DESIGN_DNA_PROJECT_NAME } from "../../../common/team-project.js";
import type { AgentsContext } from "../../agents/context.js";
import { logFailure } from "../../lib/log.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import { recordFeedback } from "./record-feedback.js";
import { commentsOf, type ReviewedVersion, type ReviewStatus, setCommentStatus } from "./review-cloud.js";

export interface ThreadStatus extends ReviewedVersion {
  id: string;
  status: ReviewStatus;
}

/**
 * Changes the status of a thread. If it was resolved, also records the feedback for later designs. The user doesn't
 * wait for that, because it takes long while others are publishing.
 */
export async function resolveThread(ctx: AgentsContext, thread: ThreadStatus): Promise<unknown> {
  const { id, status, designCardId } = thread;
  // Comes first and is awaited: if the cloud refuses the change, this throws and nothing is
  // recorded.
  const answer = await setCommentStatus(requireCloud(ctx), id, status);
  if (status === "resolved" && !isLiveSiteRequest(designCardId)) {
    // Nobody awaits this promise, so its errors must be caught here. Otherwise they would become
    // unhandled rejections.
    void recordThread(ctx, thread).catch((error: unknown) => {
      logFailure("dna-git", "thread mutation record failed", error);
    });
  }
  return answer;
}

async function recordThread(
  ctx: AgentsContext,
  { id, projectSlug, designCardId, version }: ThreadStatus,
): Promise<void> {
  if ((await ctx.registry.get(projectSlug))?.name !== DESIGN_DNA_PROJECT_NAME) return;
  const card = await (await ctx.getBoardManager(projectSlug)).getCard(designCardId);
  if (!card) return;
  const comments = await commentsOf(requireCloud(ctx), { projectSlug, designCardId, version });
  const written = threadComments(comments, [id]);
  // Prefers the client's own words. If the client wrote "Bigger logo" and the team replied "Done",
  // only "Bigger logo" is recorded; a thread without client comments is recorded whole.
  const byClient = written.filter(({ author_kind }) => author_kind === "client");
  await recordFeedback(card, {
    id,
    body: (byClient.length > 0 ? byClient : written).map(({ body }) => body).join("\n"),
    version,
  });
}
