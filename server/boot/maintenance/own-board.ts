import type { StoreContext } from "../../store/context.js";
import { hasMeta, type ProjectWithSlug } from "../../store/projects/project-metas.js";

/**
 * Returns all projects on this machine. Null if one of them can't be read, because the worktrees and files of its cards
 * would then seem to belong to no card.
 */
export async function listAllProjects({
  registry,
}: Pick<StoreContext, "registry">): Promise<ProjectWithSlug[] | null> {
  const projects = await registry.listWithSlugs();
  const others = registry.slugsInUse().filter((slug) => !projects.some((project) => project.slug === slug));
  const areProjects = await Promise.all(others.map(hasMeta));
  return areProjects.includes(true) ? null : projects;
}
