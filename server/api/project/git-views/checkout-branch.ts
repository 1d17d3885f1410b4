import { findBase } from "../../../agents/git/find-base.js";
import { ignoredFilesOf } from "../../../agents/git/ignored-files.js";
import { checkedOutBranch, refExists, revisionOf } from "../../../agents/git/refs.js";
import { GitCommandError, gitRun, withRepoLock } from "../../../agents/git/run-git.js";
import { lostBySwitching } from "../../../agents/worktrees/loose-work.js";
import { errorMessage } from "../../../lib/log.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { requireProject } from "../../../store/projects/require-project.js";
import { FolderNotTrustedError } from "../../../store/trust/folder-trust.js";
import type { ServerContext } from "../../context.js";
import { readOptional } from "./read-git.js";

interface CheckoutInput {
  slug: string;
  branch: string;
  /** Whether to stash the user's uncommitted changes first. */
  stashFirst?: boolean;
}

const STASHED = "Your prior working changes are stashed — recover with `git stash pop` in the project repo.";

export async function checkoutBranch(
  ctx: Pick<ServerContext, "registry">,
  { slug, branch: wanted, stashFirst = false }: CheckoutInput,
): Promise<{ ok: true; branch: string; stashed: boolean }> {
  const { repoPath } = await requireProject(ctx, slug);
  if (!repoPath) {
    throw new RpcError(
      "BAD_REQUEST",
      "This project has no repository path, so there is no branch to switch.",
    );
  }
  assertNoOption(wanted);
  const branch = (await readOptional(null, () => findBase(repoPath, wanted)))?.name ?? wanted;
  assertNoOption(branch);
  // Cards are merged in the same folder, so take its lock.
  return withRepoLock(repoPath, async () => {
    const failure = `Failed to checkout ${branch}`;
    // Check this before stashing, because a stash would also end a merge.
    const lost = await lostBySwitching(repoPath);
    if (lost) throw refusal(failure, `${repoPath} ${lost}`);
    // The user may have switched in a terminal in the meantime. Don't stash what they have changed since.
    const isThere = stashFirst && (await checkedOutBranch(repoPath)) === branch;
    const stashed = stashFirst && !isThere && (await stash(repoPath, branch));
    const target = await targetOf(repoPath, wanted, branch);
    const note = stashed ? STASHED : "";
    try {
      await run(failure, repoPath, checkoutArgs(target, branch), note);
    } catch (error) {
      const files = await ignoredInTheWay(repoPath, target, error);
      if (files.length === 0) throw error;
      const reason = `it would overwrite ${files.join(", ")}, which git ignores in ${repoPath}. Move that away first.`;
      throw refusal(failure, reason, note);
    }
    return { ok: true, branch, stashed };
  });
}

/** Returns what to check out: the local branch, or the ref from which it will be created. */
async function targetOf(repoPath: string, wanted: string, branch: string): Promise<string> {
  const own = `refs/heads/${branch}`;
  return (await refExists(repoPath, own)) ? own : revisionOf(repoPath, wanted);
}

/** Creates the local branch explicitly. Git would do that by itself, but prefers a tag with the same name. */
function checkoutArgs(target: string, branch: string): string[] {
  const isNew = target.startsWith("refs/remotes/");
  const args = isNew ? ["--track", "-b", branch, target] : [branch, "--"];
  return ["checkout", "--no-overwrite-ignore", ...args];
}

/** Returns the ignored files that block the checkout. Git calls them untracked, but a stash doesn't include them. */
async function ignoredInTheWay(repoPath: string, target: string, error: unknown): Promise<string[]> {
  const isLikely = /untracked working tree files would be overwritten/i.test(errorMessage(error));
  return isLikely ? readOptional([], () => ignoredFilesOf(repoPath, target)) : [];
}

function assertNoOption(branch: string): void {
  if (branch === "" || branch.startsWith("-")) {
    throw new RpcError("BAD_REQUEST", `"${branch}" is not a valid branch name`);
  }
}

/** Returns whether there was anything to stash. */
async function stash(repoPath: string, branch: string): Promise<boolean> {
  const message = `plenara: switching to ${branch} at ${new Date().toISOString()}`;
  const args = ["stash", "push", "--include-untracked", "-m", message];
  return /saved working directory/i.test(await run("Failed to stash before switch", repoPath, args));
}

async function run(failure: string, repoPath: string, args: string[], note = ""): Promise<string> {
  try {
    return (await gitRun(repoPath, args, { check: true })).stdout;
  } catch (error) {
    if (error instanceof FolderNotTrustedError) throw error;
    const reason = (error instanceof GitCommandError && error.stderr.trim()) || errorMessage(error);
    throw refusal(failure, rewriteOldMessage(reason) || "unknown error", note);
  }
}

function refusal(failure: string, reason: string, note = ""): RpcError {
  const sentence = `${failure}: ${reason}`;
  return new RpcError("BAD_REQUEST", note ? `${sentence}\n${note}` : sentence);
}

/**
 * Rewrites a message of older git versions, because the page only recognises the newer one. Both messages say which
 * worktree uses the branch.
 */
function rewriteOldMessage(reason: string): string {
  return reason.replace(/already checked out at (?=')/g, "already used by worktree at ");
}
