import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import type { StoreContext } from "../context.js";
import { readStateFile } from "../json-file.js";
import { getProjectMetaPath } from "../paths.js";
import { BoardManager } from "./board-manager.js";
import { openBoardStore } from "./open-board-store.js";

/**
 * Returns all cards of a project from the board that they belong to. Null if there is no such project, or if its team
 * cloud is switched off or replaced. This machine then only has an old board, which may lack cards.
 */
export async function readOwnCards(
  ctx: Pick<StoreContext, "config" | "getBoardManager">,
  slug: string,
): Promise<Readonly<Card>[] | null> {
  const { value: meta } = await readStateFile<ProjectMeta>(getProjectMetaPath(slug));
  if (!meta) return null;
  if (!meta.cloudSynced) return (await ctx.getBoardManager(slug)).getCards();
  // Open the board again, because the server may still use one from before a change of the settings.
  const board = await openBoardStore(slug, ctx.config);
  return board instanceof BoardManager ? null : board.getCards();
}
