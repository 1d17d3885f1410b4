import { DnaGitError } from "./dna-git-error.js";

export interface DesignRepo {
  dir: string;
  /** False when these paths hold no change. */
  commit(paths: readonly string[], message: string): Promise<boolean>;
}

/**
 * The shared clone, up to date and ours alone until the task ends. What the task commits is pushed before this
 * resolves. Refusals of folder trust pass through; every other failure is a `DnaGitError`, or the task's own.
 */
export async function withDesignRepo<T>(_task: (repo: DesignRepo) => Promise<T>): Promise<T> {
  throw new DnaGitError("git-failed", "No DNA source repo is configured.");
}

/**
 * What the studio changed in the clone itself. Committed before any update; calls that wait share one push. False when
 * these paths hold no change. A colleague's change to the same lines is a `DnaGitError` with the code "behind".
 */
export async function commitOpenEdits(_paths: readonly string[], _message: string): Promise<boolean> {
  throw new DnaGitError("git-failed", "No DNA source repo is configured.");
}

/** Puts right what a killed server has left in the clone. For the start, before the studio opens. Never fails. */
export async function repairDesignRepo(): Promise<void> {}
