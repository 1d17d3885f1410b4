import { gitRead } from "../../agents/git/run-git.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";

const LIMITS = { timeoutMs: 10_000, maxBytes: 4_000_000 };

/** What git says, or nothing when it fails. A folder that nobody has allowed yet is told all the same. */
export async function readGit(folder: string, args: readonly string[]): Promise<string> {
  try {
    const { code, stdout } = await gitRead(folder, args, LIMITS);
    return code === 0 ? stdout.trimEnd() : "";
  } catch (error) {
    if (error instanceof FolderNotTrustedError) throw error;
    return "";
  }
}
