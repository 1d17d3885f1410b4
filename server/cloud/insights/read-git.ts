import { gitFailure, gitFind } from "../../agents/git/run-git.js";

const LIMITS = { timeoutMs: 10_000, maxBytes: 4_000_000 };

/** Returns git's output. Empty if the branch, commit or file doesn't exist. */
export async function readGit(folder: string, args: readonly string[]): Promise<string> {
  return explainGitErrors(folder, async () => ((await gitFind(folder, args, LIMITS)) ?? "").trimEnd());
}

/**
 * Throws git's errors as messages for the user, because an empty answer could make them delete a folder that contains
 * work.
 */
export async function explainGitErrors<T>(folder: string, read: () => Promise<T>): Promise<T> {
  try {
    return await read();
  } catch (error) {
    throw gitFailure(error, folder);
  }
}
