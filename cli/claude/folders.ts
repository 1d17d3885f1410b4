import { realpath } from "node:fs/promises";
import { dirname } from "node:path";
import { repoShape } from "../../server/agents/git/repo-shape.js";
import { gitRead } from "../../server/agents/git/run-git.js";
import { errorMessage } from "../../server/lib/log.js";
import { ClaudeCommandError } from "./command-error.js";
import type { Folders } from "./project.js";

/** Answers questions about folders with this machine's disk and git. */
export const folders: Folders = {
  realPath: (path) => realpath(path).catch(() => path),
  topLevel: (folder) => askGit(folder, ["rev-parse", "--show-toplevel"]),
  async mainCheckout(folder) {
    const common = await askGit(folder, ["rev-parse", "--path-format=absolute", "--git-common-dir"]);
    return common && dirname(common);
  },
  // Ignore errors, because this is also asked about other projects, and none of them may stop the command.
  originUrl: (folder) => askGit(folder, ["config", "--get", "remote.origin.url"]).catch(() => null),
  async childRepos(folder) {
    const shape = await repoShape(folder);
    return shape.kind === "multi" ? shape.repos : null;
  },
};

/** Returns the checked out branch, even if the repository has no commits yet. "main" if the head is detached. */
export async function currentBranch(folder: string): Promise<string> {
  return (await askGit(folder, ["branch", "--show-current"])) ?? "main";
}

/** Returns git's output. Null if git fails or prints nothing. Throws if git can't be run. */
async function askGit(folder: string, args: string[]): Promise<string | null> {
  const { code, stdout, stderr } = await gitRead(folder, args).catch((error: unknown) => {
    throw new ClaudeCommandError(errorMessage(error));
  });
  if (code === -1) throw new ClaudeCommandError(`Git could not be run: ${stderr.trim()}`);
  return code === 0 ? stdout.replace(/\r?\n$/, "") || null : null;
}
