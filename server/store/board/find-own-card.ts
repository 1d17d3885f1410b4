import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { aList } from "../cloud/answer-shapes.js";
import { askCloud } from "../cloud/ask-cloud.js";
import type { StoreContext } from "../context.js";
import { readStateFile } from "../json-file.js";
import { getProjectMetaPath } from "../paths.js";
import { BoardManager } from "./board-manager.js";
import { openBoardStore } from "./open-board-store.js";

type Context = Pick<StoreContext, "config" | "getCloudConfig">;

/**
 * A card from the board on which it is kept; "gone" on proof alone, since its agent is ended then, and null where nobody
 * can say. A list without the card, or without its project, can be a mishap.
 */
export async function findOwnCard(
  ctx: Context,
  slug: string,
  cardId: string,
): Promise<Readonly<Card> | "gone" | null> {
  const { value: project } = await readStateFile<ProjectMeta>(getProjectMetaPath(slug));
  if (!project) return null;
  const local = new BoardManager(slug);
  if (!project.cloudSynced) {
    const cards = await local.getCards();
    // What a project had in a team cloud may be missing here, and a board that has lost all cards says nothing.
    const isProven = cards.length > 0 && !project.cloudBrain;
    return cards.find(({ id }) => id === cardId) ?? (isProven ? "gone" : null);
  }
  // First, since its mark goes when it has arrived there.
  if ((await local.getCard(cardId))?.awaitsCloud) return null;
  // Opened anew: the server may still hold the board from before a change of the settings.
  const board = await openBoardStore(slug, ctx.config);
  if (board instanceof BoardManager) return null;
  return (await board.getCard(cardId)) ?? ((await isListed(ctx, slug)) ? "gone" : null);
}

async function isListed({ getCloudConfig }: Context, slug: string): Promise<boolean> {
  const cloud = getCloudConfig();
  const projects = cloud ? await askCloud(cloud, "/api/projects", aList()) : [];
  return projects.some((project) => Reflect.get(Object(project), "slug") === slug);
}
