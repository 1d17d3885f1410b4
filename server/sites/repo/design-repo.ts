import { join } from "node:path";
import type { LockTimes } from "../../lib/file-lock.js";
import { entryExists } from "../../lib/file-there.js";
import { logFailure } from "../../lib/log.js";
import { withNamedLock } from "../../store/named-lock.js";
import { getDesignRepoDir } from "../../store/paths.js";
import { assertFolderTrusted } from "../../store/trust/folder-trust.js";
import { confirmClone, restoreClone, switchClone } from "./clone-of-org.js";
import { asDnaGitError, BEHIND, DesignClone, type OwnCommit } from "./design-clone.js";
import { DnaGitError } from "./dna-git-error.js";
import { cloneDesignRepo, requireGitHub } from "./github.js";
import { repairClone } from "./repair-clone.js";
import { dnaRepo } from "./repo-name.js";

export interface DesignRepo {
  dir: string;
  /** Returns false if these paths have no changes. */
  commit(paths: readonly string[], message: string): Promise<boolean>;
  /**
   * Pushes the task's commits before the task ends. Call this if the task has to know whether a colleague was faster.
   */
  push(): Promise<void>;
  /** Undoes the task's unpushed commits, and resets a path to the last commit that is left. */
  withdraw(path: string): Promise<void>;
}

export interface RepoTimes {
  lock: LockTimes;
  /** After this time, a lock file of git counts as abandoned. */
  deadLockMs?: number;
}

/** Commit messages for edits in the studio start with this, so that they can be told apart from what cards publish. */
export const STUDIO_EDIT = "studio edit";

/** Waits long for the lock, because another process may be pushing a design with videos, which can take an hour. */
const TIMES: RepoTimes = { lock: { staleMs: 10_000, patienceMs: 7_200_000 } };

export const isDesignRepoHere = (): Promise<boolean> => entryExists(join(getDesignRepoDir(), ".git"));

/**
 * Locks the shared clone, updates it and runs a task. What the task commits is pushed before this resolves. If the user
 * has to allow the folder first, this throws that error unchanged.
 */
export async function withDesignRepo<T>(task: (repo: DesignRepo) => Promise<T>, times = TIMES): Promise<T> {
  await requireGitHub();
  return withClone(async (clone) => {
    await clone.update();
    const commits: OwnCommit[] = [];
    const push = async () => {
      await clone.push();
      if (commits.some(({ id }) => id === null)) throw new DnaGitError("behind", BEHIND);
    };
    const result = await task({
      dir: clone.dir,
      async commit(paths, message) {
        const commit = await clone.commit(paths, message);
        if (commit) commits.push(commit);
        return commit !== null;
      },
      push,
      withdraw: (path) => clone.withdraw(path),
    });
    await push();
    return result;
  }, times);
}

/**
 * Locks the shared clone and runs a task, without updating the clone from its remote. Creates or repairs the clone
 * first if needed.
 */
export function withClone<T>(task: (clone: DesignClone) => Promise<T>, times = TIMES): Promise<T> {
  return withNamedLock(
    "dna-git",
    async () => {
      const dir = getDesignRepoDir();
      if (await isDesignRepoHere()) await switchClone(dir, dnaRepo());
      if (!(await isDesignRepoHere())) {
        if (!(await restoreClone(dir, dnaRepo()))) await cloneDesignRepo(dnaRepo(), dir);
        confirmClone(dir, dnaRepo());
      }
      await assertFolderTrusted(dir, "git");
      try {
        await repairClone(dir, times);
        return await task(new DesignClone(dir));
      } catch (error) {
        throw asDnaGitError(error);
      }
    },
    times.lock,
  );
}

interface OpenEdit {
  paths: readonly string[];
  message: string;
  resolve(isCommitted: boolean): void;
  reject(error: unknown): void;
}

const waiting: OpenEdit[] = [];
let isCommitting = false;

/**
 * Commits what the studio has changed in the clone, and pushes it. Commits before updating the clone, because the
 * update could otherwise replace the change with a colleague's. Calls that wait share one push. Returns false if these
 * paths have no changes.
 * Throws a `DnaGitError` with the code "behind" if a colleague has changed the same lines.
 */
export function commitStudioChanges(
  paths: readonly string[],
  message: string,
  times = TIMES,
): Promise<boolean> {
  return new Promise((resolve, reject) => {
    waiting.push({ paths, message, resolve, reject });
    if (!isCommitting) void commitAll(times);
  });
}

async function commitAll(times: RepoTimes): Promise<void> {
  isCommitting = true;
  while (waiting.length > 0) {
    const taken: OpenEdit[] = [];
    const committed: { edit: OpenEdit; commit: OwnCommit }[] = [];
    try {
      await withClone(async (clone) => {
        // Also commit edits that arrive during these commits, so that all of them share one push.
        while (waiting.length > 0) {
          const edits = waiting.splice(0);
          taken.push(...edits);
          const staged = new Set(await clone.stage([...new Set(edits.flatMap(({ paths }) => paths))]));
          for (const edit of edits) {
            const paths = edit.paths.filter((path) => staged.has(path));
            const commit = await clone.commitStaged(paths, edit.message);
            if (commit) committed.push({ edit, commit });
            else edit.resolve(false);
          }
        }
        if (committed.length === 0) return;
        await requireGitHub();
        await clone.push();
      }, times);
      for (const { edit, commit } of committed) {
        if (commit.id === null) edit.reject(new DnaGitError("behind", BEHIND));
        else edit.resolve(true);
      }
    } catch (error) {
      // If no edit was taken, the clone could not be opened. Then let all waiting edits fail.
      for (const edit of taken.length > 0 ? taken : waiting.splice(0)) edit.reject(error);
    }
  }
  isCommitting = false;
}

/**
 * Repairs what a killed server left in the clone. Call this when the server starts, before the studio opens. Never
 * throws.
 */
export async function repairDesignRepo(): Promise<void> {
  try {
    if (await isDesignRepoHere()) await withClone(async () => undefined);
  } catch (error) {
    logFailure("dna-git", "the design repository could not be put right", error);
  }
}
