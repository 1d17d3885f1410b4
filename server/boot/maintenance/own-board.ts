import type { Card } from "../../../common/records/board.js";
import type { StoreContext } from "../../store/context.js";
import { hasMeta, type ProjectWithSlug } from "../../store/projects/project-metas.js";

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
