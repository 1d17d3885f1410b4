import { copySharedBoard } from "../../api/project/cloud/copy-board.js";
import { hasArrived, sendLateCards } from "../../api/project/cloud/late-cards.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { type CloudBoard, isOutdated, markOutdated, resetOutdated } from "../../store/board/last-board.js";
import type { CloudAccess } from "../../store/context.js";
import { isBoundToBrain } from "../../store/projects/cloud-binding.js";
import type { ProjectPass } from "./pass.js";

/**
 * Sends the cards that were changed while the project's team cloud was switched off or replaced by another one. Once
 * the cloud has all of them, saves a copy of the shared board on this machine, and removes dependencies on deleted
 * cards.
 */
export async function keepSharedBoard(pass: ProjectPass): Promise<void> {
  const { slug } = pass.project;
  const cloud = cloudOf(pass);
  if (!cloud) return;
  await sendWaitingCards(pass);
  // Keep the old copy until everything is sent, because comparing with it shows what was changed on this machine.
  // Compared with a newer copy, outdated texts would look like changes.
  if (!hasArrived(slug)) return;
  // Reset this before the board is read, because it may change again in the meantime.
  resetOutdated(slug);
  const board = await copySharedBoard(slug, cloud, pass.signal).catch((error: unknown) => {
    markOutdated(slug);
    throw error;
  });
  if (board) await removeLostBlockers(await pass.ctx.getBoardManager(slug), board);
}

/**
 * Removes dependencies on deleted cards. If a colleague deletes a card at the moment when it is linked, the other card
 * would wait for it forever.
 */
async function removeLostBlockers(board: ProjectBoard, { cards, dependencies }: CloudBoard): Promise<void> {
  const listed = new Set(cards.map(({ id }) => id));
  for (const { from, to } of dependencies.filter((pair) => !listed.has(pair.from))) {
    // The list may be incomplete, so ask for the card itself.
    if ((await board.getCard(from)) === null) await board.removeDependency(from, to);
  }
}

/**
 * Like `keepSharedBoard`, but only if the user may have seen a newer board than the copy. The copy is shown if the
 * cloud is switched off, and should then contain everything that they have seen.
 */
export async function keepSeenBoard(pass: ProjectPass): Promise<void> {
  if (isOutdated(pass.project.slug)) await keepSharedBoard(pass);
}

/**
 * Sends the cards that were changed while the project's team cloud was switched off or replaced by another one, unless
 * it already has all of them.
 */
export async function sendWaitingCards(pass: ProjectPass): Promise<void> {
  const { slug } = pass.project;
  const cloud = cloudOf(pass);
  if (cloud && !hasArrived(slug)) await sendLateCards(slug, cloud);
}

/**
 * Returns the team cloud that has the project's board. Null if this machine isn't connected to it, even if the
 * connected cloud has a project with the same name.
 */
function cloudOf({ ctx, project }: ProjectPass): CloudAccess | null {
  const cloud = ctx.getCloudConfig();
  return cloud && isBoundToBrain(project, cloud.workersUrl) ? cloud : null;
}
