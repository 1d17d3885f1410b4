import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { BoardManager } from "../../store/board/board-manager.js";
import { openBoardStore } from "../../store/board/open-board-store.js";
import type { StoreContext } from "../../store/context.js";
import { readStateFile } from "../../store/json-file.js";
import { getProjectMetaPath } from "../../store/paths.js";
import { hasMeta, type ProjectWithSlug } from "../../store/projects/project-metas.js";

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

/**
 * All projects of this machine. Null while one of them can't be read: what belongs to its cards would seem to belong
 * to nobody.
 */
export async function listAllProjects({
  registry,
}: Pick<StoreContext, "registry">): Promise<ProjectWithSlug[] | null> {
  const projects = await registry.listWithSlugs();
  const others = registry.slugsInUse().filter((slug) => !projects.some((project) => project.slug === slug));
  const areProjects = await Promise.all(others.map(hasMeta));
  return areProjects.includes(true) ? null : projects;
}

/** How long a card in the trash can still be taken back with all that it had. */
export const TRASH_GRACE_MS = 24 * 60 * 60_000;

export function isTrashedForGood({ trashedAt }: Pick<Card, "trashedAt">, now: number): boolean {
  return typeof trashedAt !== "number" || now - trashedAt >= TRASH_GRACE_MS;
}
