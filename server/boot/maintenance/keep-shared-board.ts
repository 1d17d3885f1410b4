import { isDeepStrictEqual } from "node:util";
import { readCloudBoard } from "../../api/project/cloud/backup-board.js";
import { readLastBoard, saveLastBoard, takeOutdated } from "../../store/board/last-board.js";
import type { ProjectPass } from "./pass.js";

/** Keeps a copy of a shared board, for the day on which the team cloud doesn't have the project any more. */
export async function keepSharedBoard({ ctx, project, signal }: ProjectPass): Promise<void> {
  const { slug, cloudSynced } = project;
  const cloud = cloudSynced ? ctx.getCloudConfig() : null;
  if (!cloud) return;
  const { workersUrl } = cloud;
  const last = await readLastBoard(slug, workersUrl);
  const board = await readCloudBoard(cloud, slug, last?.cards);
  // A board that lost all of its cards at once is rather a mishap than a wish.
  const isEmptied = board?.cards.length === 0 && last !== null && last.cards.length > 0;
  if (!board || isEmptied || signal.aborted) return;
  const { columns, dependencies, cards } = last ?? {};
  if (!isDeepStrictEqual(board, { columns, dependencies, cards }))
    await saveLastBoard(slug, workersUrl, board);
}

/** The same for a board that somebody has seen change: they would miss what they know. */
export async function keepSeenBoard(pass: ProjectPass): Promise<void> {
  if (takeOutdated(pass.project.slug)) await keepSharedBoard(pass);
}
