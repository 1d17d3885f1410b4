import { listNames } from "../../lib/folder-names.js";
import { isInside } from "../../lib/paths-inside.js";
import { getDefaultWorktreeDir } from "../../store/paths.js";
import { readProjects } from "../../store/projects/project-metas.js";
import { SessionManager } from "../../store/sessions/session-manager.js";

/**
 * Whether a project's folder is empty because its disk isn't connected. Files written there would be hidden once the
 * disk is back. A new project may start with an empty folder as well, so this is only true if there was a repository
 * before.
 */
export async function isDiskDisconnected(folder: string): Promise<boolean> {
  if ((await listNames(folder)).length > 0) return false;
  const project = (await readProjects()).find(({ repoPath }) => repoPath === folder);
  if (!project) return false;
  if (project.repositoryAt === folder) return true;
  // Older projects have no record of their repository. But if one of their cards had a worktree, there was a
  // repository.
  const records = Object.values(await new SessionManager(project.slug).list());
  return records.some(({ workspacePath }) => isInside(workspacePath ?? "", getDefaultWorktreeDir()));
}

/** `next` completes the sentence, for example "start the task". */
export const describeDisconnectedDisk = (folder: string, next: string) =>
  `${folder} is empty. If it lies on another disk, connect that, then ${next}.`;
