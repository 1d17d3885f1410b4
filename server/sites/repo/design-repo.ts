import { join } from "node:path";
import type { LockTimes } from "../../lib/file-lock.js";
import { entryExists } from "../../lib/file-there.js";
import { logFailure } from "../../lib/log.js";
import { withNamedLock } from "../../store/named-lock.js";
import { getDesignRepoDir } from "../../store/paths.js";
import { assertFolderTrusted } from "../../store/trust/folder-trust.js";
import { confirmClone, putOtherCloneAside, takeCloneBack } from "./clone-of-org.js";
import { asDnaGitError, BEHIND, DesignClone, type OwnCommit } from "./design-clone.js";
import { DnaGitError } from "./dna-git-error.js";
import { cloneDesignRepo, requireGitHub } from "./github.js";
import { repairClone } from "./repair-clone.js";
import { dnaRepo } from "./repo-name.js";

export interface DesignRepo {
  dir: string;
  /** False when these paths hold no change. */
  commit(paths: readonly string[], message: string): Promise<boolean>;
  /** Sends what was committed so far, for a task that has to know whether it came first. */
  push(): Promise<void>;
  /** Takes back what the task has committed and could not send, and makes a path what the last commit says. */
  withdraw(path: string): Promise<void>;
}

export interface RepoTimes {
  lock: LockTimes;
  /** How old a lock of git's is that nobody holds any more. */
  deadLockMs?: number;
}

/** Begins the message of whatever the studio has changed in the clone. By it a card's own pushes are told apart. */
export const STUDIO_EDIT = "studio edit";

/** A design with its videos may be on its way for an hour, and another one before it. */
const TIMES: RepoTimes = { lock: { staleMs: 10_000, patienceMs: 7_200_000 } };

export const isDesignRepoHere = (): Promise<boolean> => entryExists(join(getDesignRepoDir(), ".git"));

/**
 * The shared clone, up to date and ours alone until the task ends. What the task commits is pushed before this
 * resolves. Refusals of folder trust pass through.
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

/** The clone as it is, ours alone, without a word to the remote. */
export function withClone<T>(task: (clone: DesignClone) => Promise<T>, times = TIMES): Promise<T> {
  return withNamedLock(
    "dna-git",
    async () => {
      const dir = getDesignRepoDir();
      if (await isDesignRepoHere()) await putOtherCloneAside(dir, dnaRepo());
      if (!(await isDesignRepoHere())) {
        if (!(await takeCloneBack(dir, dnaRepo()))) await cloneDesignRepo(dnaRepo(), dir);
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
 * What the studio changed in the clone itself. Committed before any update; calls that wait share one push. False when
 * these paths hold no change. A colleague's change to the same lines is a `DnaGitError` with the code "behind".
 */
export function commitOpenEdits(paths: readonly string[], message: string, times = TIMES): Promise<boolean> {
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
        // Also those that come while the first are being committed.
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
      // Without the clone none of them could begin.
      for (const edit of taken.length > 0 ? taken : waiting.splice(0)) edit.reject(error);
    }
  }
  isCommitting = false;
}

/** Puts right what a killed server has left in the clone. For the start, before the studio opens. Never fails. */
export async function repairDesignRepo(): Promise<void> {
  try {
    if (await isDesignRepoHere()) await withClone(async () => undefined);
  } catch (error) {
    logFailure("dna-git", "the design repository could not be put right", error);
  }
}
