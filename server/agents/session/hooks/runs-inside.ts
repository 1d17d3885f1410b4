import { realpath } from "node:fs/promises";
import { isAbsolute, relative, resolve, sep } from "node:path";
import type { SessionRecord } from "../../../../common/records/session.js";

/** Checks whether a path is a folder or inside of it, after following all links. */
export async function runsInside(path: string, root: string): Promise<boolean> {
  if (path === root) return true;
  const [realPath, top] = await Promise.all([realPathOf(path), realPathOf(root)]);
  const way = relative(top, realPath);
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** Checks whether a folder belongs to a project: to its repository, or to the workspace of one of its sessions. */
export async function runsInProject(
  folder: string,
  repoPath: string | null | undefined,
  sessions: readonly Pick<SessionRecord, "workspacePath">[],
): Promise<boolean> {
  const roots = [repoPath, ...sessions.map((session) => session.workspacePath)];
  const inside = await Promise.all(roots.map((root) => !!root && runsInside(folder, root)));
  return inside.includes(true);
}

function realPathOf(path: string): Promise<string> {
  return realpath(path).catch(() => resolve(path));
}
