import { shellWord } from "../../../common/shell-word.js";
import { errorMessage } from "../../lib/log.js";
import { forkOf, readRefs } from "../git/read-refs.js";
import { isAncestor } from "../git/refs.js";
import { gitFind, gitRead, withRepoLock } from "../git/run-git.js";
import { type FastForwardResult, moveForward } from "./fast-forward.js";
import { commitMerge, mergeCommits } from "./merge-commits.js";

const MAX_ERROR_CHARACTERS = 400;

export type BranchMergeResult = { merged: true } | FailedBranchMerge;

interface FailedBranchMerge {
  merged: false;
  conflict: boolean;
  /** Explains what is in the way and what helps. */
  error: string;
}

/**
 * Merges a ref into a branch. Creates the merge commit without a checkout, so that a branch which the user has checked
 * out only needs a fast-forward. In any other merge, git could overwrite the user's ignored files.
 */
export function mergeBaseIntoBranch(repo: string, branch: string, ref: string): Promise<BranchMergeResult> {
  return withRepoLock(repo, async () => {
    try {
      return await merge(repo, branch, ref);
    } catch (error) {
      return failure(errorMessage(error));
    }
  });
}

async function merge(repo: string, branch: string, ref: string): Promise<BranchMergeResult> {
  const [refs, { stdout }] = await Promise.all([
    readRefs(repo, [`refs/heads/${branch}`]),
    gitRead(repo, ["rev-parse", "--verify", "--end-of-options", `${ref}^{commit}`], { check: true }),
  ]);
  const before = refs.get(`refs/heads/${branch}`);
  if (!before) return failure(`There is no branch '${branch}'.`);
  const incoming = stdout.trim();
  const fork = await forkOf(repo, before.commit, incoming);
  if (fork === incoming) return { merged: true };

  const shown = ref.replace(/^refs\/(?:heads|remotes)\//, "");
  if (!fork) {
    // Don't merge by default. Usually the host has only created a first commit of its own, with a README. But if a
    // secret was removed from the whole history, a merge would bring it back.
    const command = `git merge --allow-unrelated-histories ${shellWord(shown)}`;
    return failure(
      `'${branch}' and '${shown}' have no commit in common. If nobody has rewritten the history, run \`${command}\` on ` +
        `'${branch}', then send it up again.`,
    );
  }
  const isForward = fork === before.commit;
  const ours = `refs/heads/${branch}`;
  if (!isForward && ((await hasReplaced(repo, ours, ref)) || (await hasReplaced(repo, ref, ours)))) {
    return failure(
      `Pushed commits of '${branch}' were replaced, for example by an amend or a force-push, and a merge would restore ` +
        `them. If you want that, run \`git merge ${shellWord(shown)}\` on '${branch}', then send it up again.`,
    );
  }
  const merged = isForward ? null : await mergeCommits(repo, before.commit, incoming);
  if (merged && "files" in merged) {
    const location = merged.files.length > 0 ? ` in ${merged.files.join(", ")}` : "";
    return failure(
      `'${branch}' and '${shown}' conflict${location}. Merge them by hand, then send '${branch}' up again.`,
      true,
    );
  }
  const parents = [before.commit, incoming];
  const commit = merged
    ? await commitMerge(repo, merged, parents, `Merge ${shown} into ${branch}`)
    : incoming;
  const landing = await moveForward(repo, { base: branch, before, ref: commit, commit });
  return landing.landed ? { merged: true } : failure(describeObstacle(landing, branch));
}

/** Whether a branch once had a commit that it lacks now, but that another branch still has. */
async function hasReplaced(repo: string, branch: string, other: string): Promise<boolean> {
  const shared = (await gitFind(repo, ["merge-base", "--fork-point", branch, other]))?.trim();
  return !!shared && !(await isAncestor(repo, shared, branch));
}

function failure(error: string, conflict = false): FailedBranchMerge {
  return { merged: false, conflict, error: error.slice(0, MAX_ERROR_CHARACTERS) };
}

function describeObstacle(landing: Exclude<FastForwardResult, { landed: true }>, branch: string): string {
  if (landing.reason !== "checkoutBlocked" || landing.files.length === 0) return landing.error;
  const { checkout, files } = landing;
  return (
    `'${branch}' is checked out at ${checkout}, and what others pushed would overwrite ${files.join(", ")} there. ` +
    `Commit, stash or move that, then send '${branch}' up again.`
  );
}
