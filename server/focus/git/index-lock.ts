import { resolve } from "node:path";
import { withRepoLock } from "../../agents/git/run-git.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { FocusContext } from "../context.js";
import { withFileLocks } from "../files/with-file-locks.js";
import { focusWorkdir, unlockedWorkdir } from "../guards.js";
import { type RepoLocation, requireRepo } from "./repo-location.js";

const queue = new KeyedQueue();
/** Git folders with a running commit, whose hooks may take minutes. */
const committing = new Set<string>();

/**
 * Runs a change to the index while holding the checkout's lock. Throws while a commit is running, because files that
 * are staged then would become part of it.
 */
export async function withIndexLock<T>(
  ctx: FocusContext,
  sessionId: string,
  change: (location: RepoLocation) => Promise<T>,
): Promise<T> {
  const location = await requireRepo(await focusWorkdir(ctx, sessionId));
  assertNoCommit(location);
  return queue.run(location.gitDir, async () => {
    assertNoCommit(location);
    // Only check for a working agent after waiting for the lock, because it may have started to work in the meantime.
    await unlockedWorkdir(ctx, sessionId);
    return change(location);
  });
}

export async function withCommitLock<T>(
  ctx: FocusContext,
  sessionId: string,
  commit: (location: RepoLocation) => Promise<T>,
): Promise<T> {
  // Return the promise in an object, so that the lock isn't held during the commit. Other changes are then refused
  // while the commit is running, instead of waiting for it.
  const { result } = await withIndexLock(ctx, sessionId, async (location) => {
    committing.add(location.gitDir);
    return { result: commit(location).finally(() => committing.delete(location.gitDir)) };
  });
  return result;
}

/** Runs a change to the whole folder while holding the locks of its files, its repository and its index. */
export async function withFolderLock<T>(
  ctx: FocusContext,
  sessionId: string,
  change: (realRoot: string) => Promise<T>,
): Promise<T> {
  // Check for working agents now, and again once the locks are held. Waiting for the locks can take long, for example
  // while a card is being merged in this repository.
  const { realRoot, prefix, gitDir } = await requireRepo(await unlockedWorkdir(ctx, sessionId));
  assertNoCommit({ gitDir });
  // Check the whole repository, because the session's folder may be only a part of it, and another agent may work in
  // another part.
  const top = resolve(realRoot, prefix.replace(/[^/]+/g, ".."));
  const workspace = await ctx.getFocusWorkspace();
  const changeAll = async () => {
    await workspace.assertUnlocked(top);
    return change(realRoot);
  };
  return withFileLocks([top], () => withRepoLock(realRoot, () => withIndexLock(ctx, sessionId, changeAll)));
}

function assertNoCommit({ gitDir }: Pick<RepoLocation, "gitDir">): void {
  if (committing.has(gitDir))
    throw new RpcError("CONFLICT", "A commit is running. Try again when it is finished.");
}
