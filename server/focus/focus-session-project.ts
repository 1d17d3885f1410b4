import { basename, join, resolve, sep } from "node:path";
import type { FocusCardLink, FocusSession } from "../../common/records/focus-session.js";
import type { ProjectMeta } from "../../common/records/project.js";
import { mainCheckoutOf } from "../agents/git/main-checkout.js";

type Project = Pick<ProjectMeta, "id" | "name" | "repoPath"> & { slug?: string };

export interface FocusProject {
  /** The project's id, not its slug. Empty if the folder belongs to no project. */
  projectSlug: string;
  projectName: string;
}

/** Finds the project of a session in Focus: that of its card, or else the one whose folder it works in. */
export async function focusSessionProject(
  { cardLink, workingProjectDir }: Pick<FocusSession, "cardLink" | "workingProjectDir">,
  projects: readonly Project[],
): Promise<FocusProject> {
  const folder = workingProjectDir ? resolve(workingProjectDir) : null;
  const checkout = folder && !findContainingProject(folder, projects) ? await mainCheckoutOf(folder) : folder;
  const project =
    linkedProject(cardLink, projects) ?? (checkout && findContainingProject(checkout, projects));
  if (project) return { projectSlug: project.id, projectName: project.name };
  return { projectSlug: "", projectName: folder ? basename(folder) : "Focus" };
}

/** Finds the project that a card link refers to. Links of older sessions have the project's id instead of its slug. */
export function linkedProject<T extends Project>(
  link: Pick<FocusCardLink, "projectSlug"> | undefined,
  projects: readonly T[],
): T | undefined {
  return link && projects.find(({ id, slug }) => id === link.projectSlug || slug === link.projectSlug);
}

/** Returns the innermost project that contains the folder. */
export function findContainingProject<T extends Project>(
  folder: string,
  projects: readonly T[],
): T | undefined {
  return projects
    .filter(({ repoPath }) => repoPath && `${folder}${sep}`.startsWith(join(resolve(repoPath), sep)))
    .sort((a, b) => resolve(b.repoPath).length - resolve(a.repoPath).length)[0];
}
