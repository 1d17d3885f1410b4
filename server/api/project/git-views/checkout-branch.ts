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
import { orNothing } from "./or-nothing.js";

interface CheckoutInput {
  slug: string;
  branch: string;
  /** Puts the user's own changes aside first. */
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
  const branch = (await orNothing(null, () => findBase(repoPath, wanted)))?.name ?? wanted;
  assertNoOption(branch);
  // Cards are merged in the same folder.
  return withRepoLock(repoPath, async () => {
    const failure = `Failed to checkout ${branch}`;
    // Before the stash, which would end a merge as well.
    const lost = await lostBySwitching(repoPath);
    if (lost) throw refusal(failure, `${repoPath} ${lost}`);
    // Somebody may have switched in a terminal, and written something new since.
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

/** What is going to be checked out: the local branch, or what it begins from. */
async function targetOf(repoPath: string, wanted: string, branch: string): Promise<string> {
  const own = `refs/heads/${branch}`;
  return (await refExists(repoPath, own)) ? own : revisionOf(repoPath, wanted);
}

/** Git would make the local branch of a remote one by itself, but takes a tag of that name first. */
function checkoutArgs(target: string, branch: string): string[] {
  const isNew = target.startsWith("refs/remotes/");
  const place = isNew ? ["--track", "-b", branch, target] : [branch, "--"];
  return ["checkout", "--no-overwrite-ignore", ...place];
}

/** Git calls them untracked, but no stash takes them out of the way. */
async function ignoredInTheWay(repoPath: string, target: string, error: unknown): Promise<string[]> {
  const isLikely = /untracked working tree files would be overwritten/i.test(errorMessage(error));
  return isLikely ? orNothing([], () => ignoredFilesOf(repoPath, target)) : [];
}

function assertNoOption(branch: string): void {
  if (branch === "" || branch.startsWith("-")) {
    throw new RpcError("BAD_REQUEST", `"${branch}" is not a valid branch name`);
  }
}

/** Whether there was anything to put aside. */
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
    throw refusal(failure, inNewerWords(reason) || "unknown error", note);
  }
}

function refusal(failure: string, reason: string, note = ""): RpcError {
  const sentence = `${failure}: ${reason}`;
  return new RpcError("BAD_REQUEST", note ? `${sentence}\n${note}` : sentence);
}

/** The page knows a branch that a worktree holds by what newer versions of git say. */
function inNewerWords(reason: string): string {
  return reason.replace(/already checked out at (?=')/g, "already used by worktree at ");
}
