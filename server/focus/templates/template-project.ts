import { realpath } from "node:fs/promises";
import { join } from "node:path";
import { mainCheckoutOf } from "../../agents/git/main-checkout.js";
import { entryExists } from "../../lib/file-there.js";
import type { ProjectRegistry, ProjectWithSlug } from "../../store/projects/project-registry.js";
import { findContainingProject } from "../focus-session-project.js";
import type { TemplateProject } from "./share-template.js";

type Registry = Pick<ProjectRegistry, "listWithSlugs">;

/** Lists the registered projects that have a repository, with the real paths of their folders. */
export async function gitProjects(registry: Registry): Promise<ProjectWithSlug[]> {
  const projects = await registry.listWithSlugs();
  const found = await Promise.all(
    projects.map(async (project) => {
      if (!project.repoPath || !(await entryExists(join(project.repoPath, ".git")))) return [];
      const repoPath = await realpath(project.repoPath).catch(() => null);
      return repoPath === null ? [] : [{ ...project, repoPath }];
    }),
  );
  return found.flat();
}

/**
 * Finds the project whose repository contains the folder. For a worktree, that is the project it belongs to. Null if
 * there is none.
 */
export async function templateProject(registry: Registry, folder: string): Promise<TemplateProject | null> {
  const real = folder && (await realpath(folder).catch(() => null));
  if (!real) return null;
  const projects = await gitProjects(registry);
  const checkout = findContainingProject(real, projects) ? null : await mainCheckoutOf(real);
  const realPath = checkout === null ? real : await realpath(checkout).catch(() => checkout);
  const project = findContainingProject(realPath, projects);
  return project ? { slug: project.slug, name: project.name } : null;
}
