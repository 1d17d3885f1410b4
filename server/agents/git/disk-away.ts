import { listNames } from "../../lib/folder-names.js";
import { isInside } from "../../lib/paths-inside.js";
import { getDefaultWorktreeDir } from "../../store/paths.js";
import { readProjects } from "../../store/projects/project-metas.js";
import { SessionManager } from "../../store/sessions/session-manager.js";

/**
 * Whether a project's folder is only the empty one that stays while its disk isn't connected. What is written there lies
 * beneath the disk later. A new project may well begin with an empty folder, but where cards had worktrees was a repository.
 */
export async function isDiskAway(folder: string): Promise<boolean> {
  if ((await listNames(folder)).length > 0) return false;
  const project = (await readProjects()).find(({ repoPath }) => repoPath === folder);
  if (!project) return false;
  if (project.repositoryAt === folder) return true;
  // Of worktrees from before that was noted.
  const records = Object.values(await new SessionManager(project.slug).list());
  return records.some(({ workspacePath }) => isInside(workspacePath ?? "", getDefaultWorktreeDir()));
}

/** `next` says what to do once it is connected, as "start the task". */
export const diskIsAway = (folder: string, next: string) =>
  `${folder} is empty. If it lies on another disk, connect that, then ${next}.`;
