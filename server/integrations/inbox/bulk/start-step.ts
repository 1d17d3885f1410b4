/*
 * Starts at most one of the cards that a bulk run has created, and notes on the others why they
 * don't run. It goes through the items one after another in their order, and changes their `card`
 * objects in place. Whether a project's cards can start is found out once per project and shared
 * by its cards.
 */
import { mergeCardDefaults } from "../../../../common/card-defaults.js";
import type { BulkDraftItem, BulkDraftRequest } from "../../../../common/mail/bulk-draft.js";
import { isolationBlocker, repoShape } from "../../../agents/git/repo-shape.js";
import { startSession } from "../../../agents/session/start-session.js";
import { errorMessage } from "../../../lib/log.js";
import type { BulkRun } from "./bulk-thread.js";

/**
 * Starts the first card that the user ticked. The others wait until the user starts them, even if the first one failed.
 */
export async function startStep(
  run: BulkRun,
  items: readonly BulkDraftItem[],
  { cardMode, startThreadIds }: Pick<BulkDraftRequest, "cardMode" | "startThreadIds">,
): Promise<void> {
  const blocked = new Map<string, string | null>();
  let hasStarted = false;
  for (const { threadId, card } of items) {
    if (!card?.created) continue;
    const { slug, cardId } = card;
    // Asks `has` and not `get`, because null is a valid result that means nothing is in the way.
    // If the check itself fails, its message becomes the reason for all cards of the project.
    if (!blocked.has(slug)) blocked.set(slug, await startBlocker(run, slug).catch(errorMessage));
    const reason = blocked.get(slug);
    // The reason is noted even if the user didn't ask for a start. A blocked card doesn't use up
    // the one start.
    if (reason) card.startBlocked = reason;
    if (reason || cardMode !== "create-and-start" || !startThreadIds.includes(threadId)) continue;
    if (hasStarted) {
      card.startPending = true;
      continue;
    }
    // Set before the attempt, so a failed start counts too. Of three ticked cards that aren't
    // blocked, the first is tried and the other two become pending.
    hasStarted = true;
    try {
      await startSession(run.ctx, { slug, cardId });
      card.started = true;
      run.report(`${threadId}: card started`);
    } catch (error) {
      card.startBlocked = `Start failed: ${errorMessage(error)}`;
      run.report(`${threadId}: start failed, ${errorMessage(error)}`);
    }
  }
}

/** Explains why a new card of the project can't start. Null if it can. */
async function startBlocker({ ctx, projects }: BulkRun, slug: string): Promise<string | null> {
  const project = projects.find((each) => each.slug === slug);
  if (!project?.repoPath) return "No local repository";
  const { isolation } = mergeCardDefaults(project.cardDefaults, ctx.config.cardDefaults);
  // A card that works directly in the folder needs no check for isolation, but it still needs the
  // repository path.
  if (isolation === "direct") return null;
  const shape = await repoShape(project.repoPath);
  if (!(await isolationBlocker(project.repoPath, shape))) return null;
  return shape.kind === "multi" ? "Pick repositories to start" : "No local repository";
}
