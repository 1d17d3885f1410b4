import { deleteSpareBranch } from "../../../agents/git/loose-work.js";
import { gitRead } from "../../../agents/git/run-git.js";
import { log } from "../../../lib/log.js";
import { FolderNotTrustedError } from "../../../store/trust/folder-trust.js";
import { GIT_CALLS_AT_ONCE, mapSideBySide } from "../../../store/trust/side-by-side.js";
import type { ServerContext } from "../../context.js";
import { worktreeFolders } from "./worktree-folders.js";

type Context = Pick<ServerContext, "registry">;

const HEADS = "refs/heads/";
/** Only direct ones are made for cards. */
const TASK_BRANCHES = `${HEADS}plenara/*`;
const MAX_SAMPLE = 10;

interface TaskBranch {
  name: string;
  /** No worktree has it checked out. */
  isOrphan: boolean;
}

export async function scanStaleGit({
  registry,
}: Context): Promise<{ worktrees: number; taskBranches: number; orphanBranches: number }> {
  const projects = (await registry.list()).filter(({ repoPath }) => repoPath !== "");
  const listed = await mapSideBySide(projects, GIT_CALLS_AT_ONCE, ({ repoPath }) =>
    listTaskBranches(repoPath).catch(() => []),
  );
  const branches = listed.flat();
  return {
    worktrees: (await worktreeFolders()).length,
    taskBranches: branches.length,
    orphanBranches: branches.filter(({ isOrphan }) => isOrphan).length,
  };
}

export interface ReclaimedBranches {
  deleted: number;
  /** Branches with work that is nowhere else. */
  keptUnmerged: number;
  sample: string[];
  /** Projects whose folder has to be allowed first. */
  notAllowed: string[];
}

/** Deletes the branches that finished cards left, as far as their work has arrived. */
export async function reclaimStaleBranches({ registry }: Context): Promise<ReclaimedBranches> {
  const kept: string[] = [];
  const notAllowed: string[] = [];
  let deleted = 0;
  for (const { name, repoPath } of await registry.list()) {
    if (!repoPath) continue;
    try {
      for (const branch of await listTaskBranches(repoPath)) {
        if (!branch.isOrphan) continue;
        if (await deleteSpareBranch(repoPath, branch.name)) deleted += 1;
        else kept.push(`${name}: ${branch.name}`);
      }
    } catch (error) {
      if (error instanceof FolderNotTrustedError) notAllowed.push(name);
    }
  }
  log(
    "stale-git",
    `deleted ${deleted} branch(es), kept ${kept.length} unmerged, ${notAllowed.length} folder(s) not allowed`,
  );
  return { deleted, keptUnmerged: kept.length, sample: kept.slice(0, MAX_SAMPLE), notAllowed };
}

async function listTaskBranches(repoPath: string): Promise<TaskBranch[]> {
  const args = ["for-each-ref", "--format=%(refname)%00%(worktreepath)", TASK_BRANCHES];
  const { stdout } = await gitRead(repoPath, args, { check: true });
  return stdout
    .split("\n")
    .filter(Boolean)
    .map((line) => {
      const [ref = "", worktree] = line.split("\0");
      return { name: ref.slice(HEADS.length), isOrphan: !worktree };
    });
}
