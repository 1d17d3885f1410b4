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
 * Returns a card from the board that it belongs to. Returns "gone" only if the card was certainly deleted, because
 * callers then stop its agent. Null if that isn't certain, because a board may lack the card or its project by mistake.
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
    // The card may be missing by mistake: a project that was in a team cloud may lack cards here, and a board without
    // any cards may have lost them.
    const isProven = cards.length > 0 && !project.cloudBrain;
    return cards.find(({ id }) => id === cardId) ?? (isProven ? "gone" : null);
  }
  // If the card has the mark `awaitsCloud`, the cloud may not have it yet, so we don't know whether it was deleted.
  // Check the mark before asking the cloud, because it is removed once the cloud has the card.
  if ((await local.getCard(cardId))?.awaitsCloud) return null;
  // Open the board again, because the server may still use one from before a change of the settings.
  const board = await openBoardStore(slug, ctx.config);
  if (board instanceof BoardManager) return null;
  return (await board.getCard(cardId)) ?? ((await isListed(ctx, slug)) ? "gone" : null);
}

async function isListed({ getCloudConfig }: Context, slug: string): Promise<boolean> {
  const cloud = getCloudConfig();
  const projects = cloud ? await askCloud(cloud, "/api/projects", aList()) : [];
  return projects.some((project) => Reflect.get(Object(project), "slug") === slug);
}
