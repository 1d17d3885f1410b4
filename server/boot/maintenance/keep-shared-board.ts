import { copySharedBoard } from "../../api/project/cloud/copy-board.js";
import { hasArrived, sendLateCards } from "../../api/project/cloud/late-cards.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { type CloudBoard, takeOutdated } from "../../store/board/last-board.js";
import type { CloudAccess } from "../../store/context.js";
import { isBoundToBrain } from "../../store/projects/cloud-binding.js";
import type { ProjectPass } from "./pass.js";

/** Keeps a copy of a shared board, as soon as the team has all that was changed here without it. */
export async function keepSharedBoard(pass: ProjectPass): Promise<void> {
  const { slug } = pass.project;
  const cloud = cloudOf(pass);
  if (!cloud) return;
  await sendWaitingCards(pass);
  // With a newer copy, older texts would pass for changes that were made here.
  if (!hasArrived(slug)) return;
  const board = await copySharedBoard(slug, cloud, pass.signal);
  if (board) await dropLostBlockers(await pass.ctx.getBoardManager(slug), board);
}

/** A card would wait for ever for one that a colleague has deleted in the moment in which the two were linked. */
async function dropLostBlockers(board: ProjectBoard, { cards, dependencies }: CloudBoard): Promise<void> {
  const listed = new Set(cards.map(({ id }) => id));
  for (const { from, to } of dependencies.filter((pair) => !listed.has(pair.from))) {
    // A list can lack what is there.
    if ((await board.getCard(from)) === null) await board.removeDependency(from, to);
  }
}

/** The same for a board that somebody has seen change: they would miss what they know. */
export async function keepSeenBoard(pass: ProjectPass): Promise<void> {
  if (takeOutdated(pass.project.slug)) await keepSharedBoard(pass);
}

/** Until all of it has arrived. */
export async function sendWaitingCards(pass: ProjectPass): Promise<void> {
  const { slug } = pass.project;
  const cloud = cloudOf(pass);
  if (cloud && !hasArrived(slug)) await sendLateCards(slug, cloud);
}

/** Another organization can have a project of the same name. */
function cloudOf({ ctx, project }: ProjectPass): CloudAccess | null {
  const cloud = ctx.getCloudConfig();
  return cloud && isBoundToBrain(project, cloud.workersUrl) ? cloud : null;
}
