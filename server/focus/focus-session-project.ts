import { basename, join, resolve, sep } from "node:path";
import type { FocusSession } from "../../common/records/focus-session.js";
import type { ProjectMeta } from "../../common/records/project.js";
import { mainCheckoutOf } from "../agents/git/main-checkout.js";

type Project = Pick<ProjectMeta, "id" | "name" | "repoPath">;

export interface FocusProject {
  /** The id of a registered project, which counts as its slug; empty for any other folder. */
  projectSlug: string;
  projectName: string;
}

/** Where a session in Focus belongs: to its card's project, else to the one whose folder it works in. */
export async function focusSessionProject(
  { cardLink, workingProjectDir }: Pick<FocusSession, "cardLink" | "workingProjectDir">,
  projects: readonly Project[],
): Promise<FocusProject> {
  const folder = workingProjectDir ? resolve(workingProjectDir) : null;
  const checkout = folder && !projectAround(folder, projects) ? await mainCheckoutOf(folder) : folder;
  const project =
    projects.find(({ id }) => id === cardLink?.projectSlug) ??
    (checkout && projectAround(checkout, projects));
  if (project) return { projectSlug: project.id, projectName: project.name };
  return { projectSlug: "", projectName: folder ? basename(folder) : "Focus" };
}

/** The innermost one. */
function projectAround(folder: string, projects: readonly Project[]): Project | undefined {
  return projects
    .filter(({ repoPath }) => repoPath && `${folder}${sep}`.startsWith(join(resolve(repoPath), sep)))
    .sort((a, b) => resolve(b.repoPath).length - resolve(a.repoPath).length)[0];
}
