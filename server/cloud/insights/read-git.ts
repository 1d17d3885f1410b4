import { gitFailure, gitFind } from "../../agents/git/run-git.js";

const LIMITS = { timeoutMs: 10_000, maxBytes: 4_000_000 };

/** What git says, and nothing where there is no such thing. */
export async function readGit(folder: string, args: readonly string[]): Promise<string> {
  return inSentences(folder, async () => ((await gitFind(folder, args, LIMITS)) ?? "").trimEnd());
}

/** Tells a failure of git in words for the user, who decides by such an answer what can be deleted. */
export async function inSentences<T>(folder: string, look: () => Promise<T>): Promise<T> {
  try {
    return await look();
  } catch (error) {
    throw gitFailure(error, folder);
  }
}
