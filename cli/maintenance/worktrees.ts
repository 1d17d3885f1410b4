import { realpath } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { SessionState } from "../../common/records/session.js";
import { taskIdFromLabel } from "../../common/worktree-label.js";
import { listWorktrees } from "../../server/agents/git/refs.js";
import { findHold, removeWorktree } from "../../server/agents/worktrees/remove-worktree.js";
import { findKeptFiles, undeletedWorktrees } from "../../server/agents/worktrees/removed-worktrees.js";
import { isSharedFolder } from "../../server/boot/maintenance/worktrees/find-strays.js";
import { errorMessage } from "../../server/lib/log.js";
import { getDefaultWorktreeDir } from "../../server/store/paths.js";
import { ProjectRegistry } from "../../server/store/projects/project-registry.js";
import { SessionManager } from "../../server/store/sessions/session-manager.js";
import { GIT_CALLS_AT_ONCE, mapInParallel } from "../../server/store/trust/map-in-parallel.js";
import { fail, oneLine, print } from "../output.js";
import { inspectWorktrees } from "./inspect-worktrees.js";
import { isActiveSession, reasonToKeep } from "./worktree-verdicts.js";

interface TaskWorktree {
  path: string;
  /** The repository that the worktree belongs to. */
  repoPath: string;
}

/** What happened to a worktree, or would happen with `apply`. */
interface Outcome {
  isKept: boolean;
  line: string;
}

/** Finds worktrees that are no longer needed. With `apply`, removes them. */
export async function worktreesCommand({
  apply = false,
  inspect = false,
}: {
  apply?: boolean;
  inspect?: boolean;
}): Promise<void> {
  if (inspect) return inspectWorktrees();
  const registry = new ProjectRegistry();
  const worktrees = await findTaskWorktrees(registry);
  // Read the sessions of all projects, because a worktree doesn't say which project its card is in.
  const sessions = registry.slugsInUse().map((slug) => new SessionManager(slug));
  const outcomes = await mapInParallel(worktrees, GIT_CALLS_AT_ONCE, (worktree) =>
    reclaim(worktree, sessions, apply),
  );
  for (const { line } of outcomes) print(oneLine(line));
  for (const path of await undeletedWorktrees())
    print(oneLine(`  left  ${path}  (has files that only root can delete, as of a container)`));
  const kept = outcomes.filter(({ isKept }) => isKept).length;
  const gone = outcomes.length - kept;
  print("");
  if (apply) print(`Removed ${gone} worktree(s); kept ${kept}.`);
  else print(`Would remove ${gone} worktree(s); would keep ${kept}. Re-run with --apply.`);
}

/**
 * Returns the worktrees directly in the worktrees folder. Leaves out those further down, which belong to cards with
 * several repositories.
 */
async function findTaskWorktrees(registry: ProjectRegistry): Promise<TaskWorktree[]> {
  const root = await realpath(getDefaultWorktreeDir()).catch(() => null);
  const projects = (await registry.listWithSlugs()).filter(({ repoPath }) => repoPath);
  const lists = await mapInParallel(projects, GIT_CALLS_AT_ONCE, async ({ repoPath }) => {
    const worktrees = await listWorktrees(repoPath).catch((error: unknown) => {
      fail(`The worktrees of ${repoPath} are left alone: ${errorMessage(error)}`);
      return [];
    });
    const paths = await Promise.all(worktrees.map(({ path }) => realpath(path).catch(() => "")));
    return paths
      .filter((path) => path && dirname(path) === root)
      .map((path) => ({ path: join(getDefaultWorktreeDir(), basename(path)), repoPath }));
  });
  // List each worktree only once, because projects can share a repository.
  return [...new Map(lists.flat().map((worktree) => [worktree.path, worktree])).values()];
}

async function reclaim(
  { path, repoPath }: TaskWorktree,
  sessions: readonly SessionManager[],
  apply: boolean,
): Promise<Outcome> {
  const taskId = taskIdFromLabel(path);
  const keep = (reason: string) => ({ isKept: true, line: `  keep  ${taskId}  (${reason})` });
  const worktree = { repo: repoPath, path, cardId: taskId };
  const hold = await findHold(worktree).catch(() => "unreadable" as const);
  // Read this last, and again for each worktree, because a card may be started while this command runs.
  const { states, areComplete } = await readSessionStates(sessions);
  const sessionState = states.get(taskId) ?? null;
  const reason = reasonToKeep(
    { sessionState, hold },
    { areComplete, isSharedFolder: isSharedFolder(getDefaultWorktreeDir()) },
  );
  if (reason !== null) return keep(reason);
  if (!apply) {
    return {
      isKept: false,
      line: `  would remove  ${taskId}  (session ${sessionState ?? "record missing"})`,
    };
  }
  const removal = await removeWorktree(worktree);
  if (!removal.isRemoved) return keep(removal.reason);
  const moved = (await findKeptFiles(taskId)).map(
    ({ files, path }) => `  (${files.join(", ")} moved to ${path})`,
  );
  return { isKept: false, line: `  removed  ${taskId}${moved.join("")}` };
}

async function readSessionStates(projects: readonly SessionManager[]) {
  const states = new Map<string, SessionState>();
  let areComplete = true;
  for (const sessions of projects) {
    const records = await sessions.list().catch(() => null);
    if (!records) areComplete = false;
    // A card that was moved may have records in two projects. If one of them is active, that one counts.
    for (const { taskId, state } of Object.values(records ?? {})) {
      if (!isActiveSession(states.get(taskId) ?? null)) states.set(taskId, state);
    }
  }
  return { states, areComplete };
}
