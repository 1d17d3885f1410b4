import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { cardRequest } from "../../../common/reviews/card-request.js";
import { log, logFailure } from "../../lib/log.js";
import type { AgentsContext } from "../context.js";
import { injectLinkedTaskForCard } from "./context-files/linked-task.js";
import { cloudReviewFiles, hasReviewFiles, injectReviewFiles } from "./context-files/review-files.js";
import { injectSourceEmail } from "./context-files/source-email.js";

interface SessionFiles {
  workspace: string;
  slug: string;
  project: ProjectMeta;
  card: Pick<Card, "id" | "title" | "sourceEmail" | "notes" | "linkedTask">;
}

/**
 * Copies what the agent couldn't see otherwise into a card's new working folder: the mail that the card was made from,
 * the files of client comments, and the linked task. Never throws, because the work can start without them.
 */
export async function injectSessionFiles(
  ctx: Pick<AgentsContext, "getCloudConfig" | "teamwork" | "taskSources">,
  { workspace, slug, project, card }: SessionFiles,
): Promise<void> {
  await Promise.all([
    injectSourceEmail(workspace, slug, card),
    bringReviewFiles(ctx, workspace, cardRequest(card)?.threadIds ?? []),
    card.linkedTask && writeLinkedTask(card.linkedTask),
  ]);

  async function writeLinkedTask(reference: NonNullable<Card["linkedTask"]>): Promise<void> {
    try {
      const isWritten = await injectLinkedTaskForCard(ctx, workspace, project, reference);
      if (!isWritten) log("session.start", `could not fetch linked task for ${card.id}`);
    } catch (error) {
      logFailure("session.start", `could not write the linked task of ${card.id}`, error);
    }
  }
}

/** Copies the files of client comments into an existing folder, in case it was created without them. Never throws. */
export async function bringMissingReviewFiles(
  ctx: Pick<AgentsContext, "getCloudConfig">,
  workspace: string,
  card: Pick<Card, "notes">,
): Promise<void> {
  const threadIds = cardRequest(card)?.threadIds ?? [];
  if (threadIds.length > 0 && !(await hasReviewFiles(workspace))) {
    await bringReviewFiles(ctx, workspace, threadIds);
  }
}

/** Copies what clients have attached to their comments into a folder. Never throws. */
export async function bringReviewFiles(
  { getCloudConfig }: Pick<AgentsContext, "getCloudConfig">,
  workspace: string,
  threadIds: readonly string[],
): Promise<void> {
  const cloud = getCloudConfig();
  if (cloud && threadIds.length > 0) await injectReviewFiles(workspace, threadIds, cloudReviewFiles(cloud));
}
