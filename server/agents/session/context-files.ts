import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { log, logFailure } from "../../lib/log.js";
import type { AgentsContext } from "../context.js";
import { injectLinkedTaskForCard } from "./context-files/linked-task.js";
import { cloudReviewFiles, injectReviewFiles, reviewThreadIdsOf } from "./context-files/review-files.js";
import { injectSourceEmail } from "./context-files/source-email.js";

interface SessionFiles {
  workspace: string;
  slug: string;
  project: ProjectMeta;
  card: Pick<Card, "id" | "title" | "sourceEmail" | "notes" | "linkedTask">;
}

/**
 * Puts into a card's new working folder what the agent could not see otherwise: the mail the card was made from,
 * the files of the client's comments, the linked task. Never fails: the work can begin without.
 */
export async function injectSessionFiles(
  ctx: Pick<AgentsContext, "getCloudConfig" | "teamwork" | "taskSources">,
  { workspace, slug, project, card }: SessionFiles,
): Promise<void> {
  const cloud = ctx.getCloudConfig();
  const commentIds = reviewThreadIdsOf(card.notes);
  await Promise.all([
    injectSourceEmail(workspace, slug, card),
    cloud && commentIds.length > 0 && injectReviewFiles(workspace, commentIds, cloudReviewFiles(cloud)),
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
