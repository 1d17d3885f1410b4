import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import type { StoreContext } from "../context.js";
import { readStateFile } from "../json-file.js";
import { getProjectMetaPath } from "../paths.js";
import { BoardManager } from "./board-manager.js";
import { openBoardStore } from "./open-board-store.js";

/**
 * All cards of a project, from the board on which they are kept. Null when that is out of reach: with its team cloud
 * switched off or set to another one, a project falls back to the old board on this machine, where cards are missing.
 */
export async function readOwnCards(
  ctx: Pick<StoreContext, "config" | "getBoardManager">,
  slug: string,
): Promise<Readonly<Card>[] | null> {
  const { value: meta } = await readStateFile<ProjectMeta>(getProjectMetaPath(slug));
  if (!meta) return null;
  if (!meta.cloudSynced) return (await ctx.getBoardManager(slug)).getCards();
  // Opened anew: the server may still hold the board from before a change of the settings.
  const board = await openBoardStore(slug, ctx.config);
  return board instanceof BoardManager ? null : board.getCards();
}
