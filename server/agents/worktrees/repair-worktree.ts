import { rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { entryExists } from "../../lib/file-there.js";
import { isInside } from "../../lib/paths-inside.js";
import { RpcError } from "../../lib/rpc-error.js";
import {
  findMissingFolder,
  isSoundGitFolder,
  resolveGitEntry,
} from "../../store/trust/git-scan/git-folders.js";
import { readRegularFile } from "../../store/trust/regular-file.js";
import { worktreeRecords } from "../git/linked-worktrees.js";
import { isBranchName, realPathOf } from "../git/refs.js";
import { repoShape } from "../git/repo-shape.js";
import { withRepoLock } from "../git/run-git.js";
import { undoInterruptedMove } from "../git/undo-half-move.js";
import { waitForGitToExit } from "../git/wait-for-git-to-exit.js";
import { isMainCheckout, worktreeExists } from "../git/worktree-path.js";
import { assertNotHiddenByDisk, replacementFolderId } from "./worktrees-folder.js";

/** Git's reason for locking a worktree that it is still creating. */
export const CREATION_LOCK_REASON = "initializing";

/**
 * The file with which git locks a worktree. Like the two marks below, it is in git's record of the worktree, and is
 * deleted with that record.
 */
const LOCK = "locked";
/**
 * Earlier versions had git delete a worktree file by file, and created this file first. If it still exists, the removal
 * was interrupted.
 */
const REMOVAL_MARK = "plenara-removal";
/**
 * Exists if the worktree was created while its disk wasn't connected. Contains the id of the folder that replaced the
 * one on the disk.
 */
const STAND_IN_MARK = "plenara-stand-in";

const RETRY_MS = 100;

/**
 * "cleared": the worktree was only partly there, so it was deleted and has to be created again. Null in all other
 * cases.
 */
export type RepairResult = "cleared" | null;

/**
 * Repairs a worktree if its creation, its removal or a merge was interrupted. Call this before using a worktree,
 * otherwise missing files would count as deleted by the agent. The caller must hold the card's lock. Throws if a disk
 * that was connected again hides the worktree.
 */
export async function repairWorktree(repo: string, path: string): Promise<RepairResult> {
  const record = await recordOf(repo, path);
  if (!record) return null;
  const madeIn = await textOf(join(record, STAND_IN_MARK));
  if (madeIn) await assertNotHiddenByDisk(path, madeIn);
  const repaired = await repairInterrupted(repo, path, record);
  await undoInterruptedMove(path);
  return repaired;
}

/**
 * Throws if a worktree exists but git no longer knows it, for example after a new clone or a power cut. It may have the
 * only copy of a card's work, so only the user may move it away. The error promises a new worktree, so only call this
 * if one can be created afterwards.
 */
export async function assertKnown(repo: string, path: string): Promise<void> {
  if (!(await isLost(repo, path))) return;
  throw new RpcError(
    "PRECONDITION_FAILED",
    `Git knows nothing of ${path} any more, as after a new clone or a power cut. Move that folder away and resume the ` +
      "task, which gets a new one. Then copy back what you need.",
  );
}

async function isLost(repo: string, path: string): Promise<boolean> {
  if (!(await worktreeExists(path)) || (await isMainCheckout(path))) return false;
  if (!(await textOf(join(path, ".git")))?.startsWith("gitdir: ")) return true;
  const git = await resolveGitEntry(path);
  if (git) return !(await isSoundGitFolder(git));
  // The worktree is only lost if its record is missing from the repository. If a folder further up is missing, git
  // still knows the worktree: a disk isn't connected, or the home folder was renamed.
  const [missing, own] = await Promise.all([findMissingFolder(path), resolveGitEntry(repo)]);
  return missing !== null && own !== null && isInside(dirname(missing), own.commonDir);
}

/**
 * Deletes a worktree whose creation or removal was interrupted, so that it can be created again. Null if there was no
 * interruption.
 */
export async function repairInterrupted(repo: string, path: string, known?: string): Promise<RepairResult> {
  const record = known ?? (await recordOf(repo, path));
  if (!record || !(await entryExists(path))) return null;
  if (!(await isIncomplete(record))) return null;
  return withRepoLock(repo, async () => {
    await waitForWorktreeCommand(path);
    // Git may have finished in the meantime and removed its lock.
    if (!(await isIncomplete(record))) return null;
    // No work is lost: either no agent has worked there yet, or the worktree was already being removed. Git still lists
    // it with its commit until it is created again. If only git's main process was killed, its child process keeps
    // writing files until the folder is gone, so try several times.
    await rm(path, { recursive: true, force: true, maxRetries: 20, retryDelay: RETRY_MS });
    await freeBranch(record);
    for (const mark of [LOCK, REMOVAL_MARK]) await rm(join(record, mark), { force: true });
    return "cleared";
  });
}

/**
 * Removes the lock that a killed git process may have left on the branch. Nobody else uses the branch of a worktree
 * that is still being created.
 */
async function freeBranch(record: string): Promise<void> {
  const [, branch = ""] = /^ref: refs\/heads\/(.+)$/.exec((await textOf(join(record, "HEAD"))) ?? "") ?? [];
  if (isBranchName(branch)) await rm(join(record, "../../refs/heads", `${branch}.lock`), { force: true });
}

/**
 * Removes what interrupted merges have written into a card's worktrees. Otherwise an agent that is still running there
 * would commit it.
 */
export async function undoInterruptedMoves(projectFolder: string, workspace: string): Promise<void> {
  const shape = await repoShape(projectFolder);
  const parts = shape.kind === "multi" ? shape.repos : [""];
  for (const part of parts) await undoInterruptedMove(join(workspace, part));
}

/** Marks a worktree that was created with `isUnfinished` as ready. */
export async function finishWorktree(path: string): Promise<void> {
  const git = await resolveGitEntry(path);
  if (git && (await isIncomplete(git.gitDir))) await rm(join(git.gitDir, LOCK));
}

/** Marks a worktree as not ready yet, for older versions of git that can't do that themselves. */
export async function markUnfinished(path: string): Promise<void> {
  const git = await resolveGitEntry(path);
  if (git) await writeFile(join(git.gitDir, LOCK), `${CREATION_LOCK_REASON}\n`);
}

/** Records in which folder a worktree was created if that folder replaces one on a disk that isn't connected. */
export async function noteStandIn(path: string): Promise<void> {
  const id = await replacementFolderId(path);
  const git = id && (await resolveGitEntry(path));
  if (git) await writeFile(join(git.gitDir, STAND_IN_MARK), id);
}

function waitForWorktreeCommand(path: string): Promise<void> {
  return waitForGitToExit(path, (args) => / worktree (?:add|remove) /.test(args) && args.includes(path));
}

async function isIncomplete(record: string): Promise<boolean> {
  return (
    (await textOf(join(record, LOCK))) === CREATION_LOCK_REASON ||
    (await entryExists(join(record, REMOVAL_MARK)))
  );
}

async function textOf(file: string): Promise<string | null> {
  return (await entryExists(file)) ? (await readRegularFile(file)).toString("utf8").trim() : null;
}

/**
 * The folder of git's record of a linked worktree, even if the worktree's link to it is gone. Null if there is none.
 */
async function recordOf(repo: string, path: string): Promise<string | null> {
  const git = await resolveGitEntry(path);
  // Only the record of a linked worktree has this file.
  if (git) return (await entryExists(join(git.gitDir, "gitdir"))) ? git.gitDir : null;
  // Git usually names the record after the worktree's folder. So only read records with that name, because reading all
  // of them would delay the start of a new card.
  const name = basename(path);
  const isNamed = /^\w[\w-]*$/.test(name) ? (record: string) => record.startsWith(name) : undefined;
  const [wanted, records] = await Promise.all([realPathOf(path), worktreeRecords(repo, isNamed)]);
  return records.find((each) => each.path === wanted)?.record ?? null;
}
