import { resolve } from "node:path";
import { withRepoLock } from "../../agents/git/run-git.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { FocusContext } from "../context.js";
import { withFiles } from "../files/with-files.js";
import { focusWorkdir, unlockedWorkdir } from "../guards.js";
import { type RepoLocation, requireRepo } from "./repo-location.js";

const queue = new KeyedQueue();
/** The git folders in which a commit is being made. Its hooks may take minutes. */
const committing = new Set<string>();

/**
 * Runs what changes a checkout's index one after another. What is staged while a commit's hook runs would go into
 * that commit, so until it is over everything else is refused.
 */
export async function inIndexTurn<T>(
  ctx: FocusContext,
  sessionId: string,
  change: (location: RepoLocation) => Promise<T>,
): Promise<T> {
  const location = await requireRepo(await focusWorkdir(ctx, sessionId));
  assertNoCommit(location);
  return queue.run(location.gitDir, async () => {
    assertNoCommit(location);
    // Waiting took its time, and an agent may have begun to work.
    await unlockedWorkdir(ctx, sessionId);
    return change(location);
  });
}

export async function inCommitTurn<T>(
  ctx: FocusContext,
  sessionId: string,
  commit: (location: RepoLocation) => Promise<T>,
): Promise<T> {
  // In an object, so that the queue goes on: others are to be refused and not to wait.
  const { result } = await inIndexTurn(ctx, sessionId, async (location) => {
    committing.add(location.gitDir);
    return { result: commit(location).finally(() => committing.delete(location.gitDir)) };
  });
  return result;
}

/** Runs what moves the folder to another state while nobody else writes files, the index or branches there. */
export async function inFolderTurn<T>(
  ctx: FocusContext,
  sessionId: string,
  change: (realRoot: string) => Promise<T>,
): Promise<T> {
  // Refused at once, and again when it comes to it: a card may just be merged in this repository.
  const { realRoot, prefix, gitDir } = await requireRepo(await unlockedWorkdir(ctx, sessionId));
  assertNoCommit({ gitDir });
  // A session may have a part of the repository, and another agent may work beside it.
  const top = resolve(realRoot, prefix.replace(/[^/]+/g, ".."));
  const workspace = await ctx.getFocusWorkspace();
  const changeAll = async () => {
    await workspace.assertUnlocked(top);
    return change(realRoot);
  };
  return withFiles([top], () => withRepoLock(realRoot, () => inIndexTurn(ctx, sessionId, changeAll)));
}

function assertNoCommit({ gitDir }: Pick<RepoLocation, "gitDir">): void {
  if (committing.has(gitDir))
    throw new RpcError("CONFLICT", "A commit is running; try again when it is done.");
}
