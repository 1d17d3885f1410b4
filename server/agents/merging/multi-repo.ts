import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { branchForWorktree, worktreeLabel } from "../../../common/worktree-label.js";
import { errorMessage } from "../../lib/log.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { getDefaultWorktreeDir } from "../../store/paths.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { GIT_CALLS_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { GitCommandError } from "../git/git-call.js";
import { addTaskWorktree, type WorktreeOptions } from "../worktrees/worktrees.js";
import { assertWorktreesThere } from "../worktrees/worktrees-folder.js";
import type { MergeSteps } from "./merge-back.js";
import type { MergeBackResult } from "./results.js";
import { fetchBaseRef } from "./sync-base.js";

export {
  type BranchListing,
  pickProjectRepo,
  repoBranches,
  resolveRepoBaseRefs,
} from "../git/repo-branches.js";
export { isolationBlocker, repoShape } from "../git/repo-shape.js";

type RefsByRepo = Readonly<Record<string, string>>;

export interface MultiRepoOptions extends WorktreeOptions {
  /** Bases by repository name. A repository that isn't listed uses the card's base. */
  repoBaseRefs?: RefsByRepo;
  /** Fetches a base. Set this so that several cards that start together fetch each base only once. */
  fetchBase?: typeof fetchBaseRef;
}

export interface MultiRepoCreation {
  /** The card's folder, with a worktree for each repository. */
  root: string;
  created: { repo: string; path: string; branch: string }[];
  failed: { repo: string; error: string }[];
}

const MAX_ERROR_CHARACTERS = 200;

/**
 * Creates a worktree for each repository of a card, all on the same branch. A repository that fails doesn't stop the
 * others, unless the user has to allow a folder first.
 */
export async function createMultiRepoWorktree(
  projectFolder: string,
  taskId: string,
  repos: readonly string[],
  baseRef: string,
  options: MultiRepoOptions = {},
): Promise<MultiRepoCreation> {
  const { worktreesDir = getDefaultWorktreeDir(), linkedTask, isUnfinished, onPartialStart } = options;
  const { repoBaseRefs = {}, fetchBase = fetchBaseRef } = options;
  const label = worktreeLabel(assertPlainName(taskId, "card id"), linkedTask);
  const root = join(worktreesDir, label);
  const branch = branchForWorktree(label);
  await assertWorktreesThere(root);
  await mkdir(root, { recursive: true });

  const bases = repos.map((repo) => baseOf(repo, repoBaseRefs, baseRef));
  // Fetch all bases first, in parallel. If that fails, use what is known locally.
  await mapInParallel(repos, GIT_CALLS_AT_ONCE, async (repo, index) => {
    const folder = join(projectFolder, assertPlainName(repo, "repository"));
    await fetchBase(folder, bases[index] ?? "").catch(() => false);
  });
  const result: MultiRepoCreation = { root, created: [], failed: [] };
  for (const [index, repo] of repos.entries()) {
    const path = join(root, repo);
    try {
      const tree = {
        path,
        branch,
        baseRef: bases[index] ?? "",
        isUnfinished,
        onPartialStart: (reason: string) => onPartialStart?.(`${repo}: ${reason}`),
      };
      await addTaskWorktree(join(projectFolder, repo), tree);
      result.created.push({ repo, path, branch });
    } catch (error) {
      if (error instanceof FolderNotTrustedError) throw error;
      const reason = error instanceof GitCommandError ? error.reason : errorMessage(error);
      result.failed.push({ repo, error: reason.trim().slice(0, MAX_ERROR_CHARACTERS) });
    }
  }
  return result;
}

/**
 * Merges a card's repositories: takes each step in all of them before the next one. If one is stopped, no further step
 * follows anywhere, and all worktrees stay. `beforeRemoval` runs once the work is merged and pushed, while the
 * worktrees still exist.
 */
export async function mergeTogether<Repository>(
  repositories: readonly Repository[],
  stepsOf: (repository: Repository) => MergeSteps,
  beforeRemoval?: () => Promise<void>,
): Promise<{ repository: Repository; result: MergeBackResult }[]> {
  const merges = repositories.map((repository) => ({ repository, steps: stepsOf(repository) }));
  for (const step of ["prepare", "moveBase", "push"] as const) {
    const stopped: { repository: Repository; result: MergeBackResult }[] = [];
    for (const { repository, steps } of merges) {
      const result = await steps[step]();
      if (result) stopped.push({ repository, result });
    }
    if (stopped.length > 0) return stopped;
  }
  if (merges.length > 0) await beforeRemoval?.();
  const results: { repository: Repository; result: MergeBackResult }[] = [];
  for (const { repository, steps } of merges) results.push({ repository, result: await steps.cleanUp() });
  return results;
}

function baseOf(repo: string, repoBaseRefs: RefsByRepo, baseRef: string | null): string {
  const own = Object.hasOwn(repoBaseRefs, repo) ? repoBaseRefs[repo]?.trim() : "";
  return own || baseRef?.trim() || "";
}
