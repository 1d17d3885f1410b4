import { gitFind } from "../../../agents/git/run-git.js";
import { deleteSpareBranch } from "../../../agents/worktrees/loose-work.js";
import { entryExists } from "../../../lib/file-there.js";
import { log, logFailure } from "../../../lib/log.js";
import { FolderNotTrustedError } from "../../../store/trust/folder-trust.js";
import { GIT_CALLS_AT_ONCE, mapInParallel } from "../../../store/trust/map-in-parallel.js";
import type { ServerContext } from "../../context.js";
import { worktreeFolders } from "./worktree-folders.js";

type Context = Pick<ServerContext, "registry">;

const HEADS = "refs/heads/";
/** Doesn't match names with another slash, because cards' branches have none. */
const TASK_BRANCHES = `${HEADS}plenara/*`;
const MAX_SAMPLE = 10;

interface TaskBranch {
  name: string;
  /** Whether the branch is checked out in no worktree. */
  isOrphan: boolean;
}

export interface StaleGit {
  worktrees: number;
  taskBranches: number;
  orphanBranches: number;
  /** The names of projects that git couldn't read. */
  unread: string[];
}

export async function scanStaleGit({ registry }: Context): Promise<StaleGit> {
  const projects = (await registry.list()).filter(({ repoPath }) => repoPath !== "");
  const unread: string[] = [];
  const listed = await mapInParallel(projects, GIT_CALLS_AT_ONCE, ({ name, repoPath }) =>
    listTaskBranches(repoPath).catch((error: unknown) => {
      noteUnread(unread, name, error);
      return [];
    }),
  );
  const branches = listed.flat();
  return {
    worktrees: (await worktreeFolders()).length,
    taskBranches: branches.length,
    orphanBranches: branches.filter(({ isOrphan }) => isOrphan).length,
    unread,
  };
}

export interface ReclaimedBranches {
  deleted: number;
  /** The number of branches that were kept, because their work isn't merged. */
  keptUnmerged: number;
  sample: string[];
  /** The names of projects whose folder the user must allow first. */
  notAllowed: string[];
  /** The names of projects that git couldn't read. */
  unread: string[];
}

/** Deletes the branches of cards that no longer have a worktree, unless these branches have unmerged work. */
export async function reclaimStaleBranches({ registry }: Context): Promise<ReclaimedBranches> {
  const kept: string[] = [];
  const notAllowed: string[] = [];
  const unread: string[] = [];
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
      else noteUnread(unread, name, error);
    }
  }
  log(
    "stale-git",
    `deleted ${deleted} branch(es), kept ${kept.length} unmerged, ${notAllowed.length} folder(s) not allowed`,
  );
  return { deleted, keptUnmerged: kept.length, sample: kept.slice(0, MAX_SAMPLE), notAllowed, unread };
}

function noteUnread(unread: string[], name: string, error: unknown): void {
  unread.push(name);
  logFailure("stale-git", `could not read the branches of ${name}`, error);
}

async function listTaskBranches(repoPath: string): Promise<TaskBranch[]> {
  const args = ["for-each-ref", "--format=%(refname)%00%(worktreepath)", TASK_BRANCHES];
  const listing = (await entryExists(repoPath)) && (await gitFind(repoPath, args));
  return (listing || "")
    .split("\n")
    .filter(Boolean)
    .map((line) => {
      const [ref = "", worktree] = line.split("\0");
      return { name: ref.slice(HEADS.length), isOrphan: !worktree };
    });
}
