import { gitRead } from "../../agents/git/run-git.js";
import type { GitPath } from "../git-path.js";

const CHECK_LIMIT_MS = 5_000;
const IGNORED_MS = 10_000;
const NO_REPOSITORY = /not a git repository/i;

/**
 * Whether the folder is in a checkout of a repository. Throws if git fails, or if the user must allow the folder first.
 */
export async function isInsideWorkTree(folder: string): Promise<boolean> {
  const args = ["rev-parse", "--is-inside-work-tree"];
  const { code, stdout, stderr } = await gitRead(folder, args, { timeoutMs: CHECK_LIMIT_MS });
  if (code !== 0 && !NO_REPOSITORY.test(stderr))
    throw new Error(stderr.trim() || "Git did not answer in time.");
  return code === 0 && stdout.trim() === "true";
}

/**
 * Whether a repository decides which of the folder's files are listed and searched. A repository that ignores the whole
 * folder doesn't.
 */
export async function isManagedByGit(folder: string): Promise<boolean> {
  if (!(await isInsideWorkTree(folder))) return false;
  if (await isTopOfWorkTree(folder)) return true;
  const result = await gitRead(folder, CHECK_IGNORE, {
    timeoutMs: IGNORED_MS,
    input: checkIgnoreInput([""]),
  });
  if (result.code !== 0 && result.code !== 1)
    throw new Error(result.stderr.trim() || "git check-ignore failed");
  return result.code === 1;
}

export const CHECK_IGNORE = ["check-ignore", "-z", "--stdin"];

/** Joins paths for `git check-ignore`. The "./" prevents git from interpreting special characters in names. */
export function checkIgnoreInput(paths: readonly GitPath[]): string {
  return `./${paths.join("\0./")}\0`;
}

export function parseCheckIgnore(output: string): Set<GitPath> {
  return new Set(
    output
      .split("\0")
      .filter(Boolean)
      .map((path) => path.slice("./".length)),
  );
}

interface IgnoredOptions {
  /** Whether to also return tracked files that match a rule. */
  evenTracked?: boolean;
  /** Whether to throw if git fails. By default, no path counts as ignored then. */
  mustAnswer?: boolean;
}

/**
 * Returns the paths that the folder's repository ignores. Empty if there is no repository, or if the user hasn't
 * allowed git there yet.
 */
export async function ignoredPaths(
  folder: string,
  paths: readonly GitPath[],
  { evenTracked = false, mustAnswer = false }: IgnoredOptions = {},
): Promise<Set<GitPath>> {
  if (paths.length === 0) return new Set();
  const options = {
    timeoutMs: IGNORED_MS,
    encoding: "latin1",
    input: checkIgnoreInput(["", ...paths]),
  } as const;
  let failure = "";
  // With its index, git refuses the whole list if one path is in a submodule. So try again without the index.
  for (const more of evenTracked ? [["--no-index"]] : [[], ["--no-index"]]) {
    const result = await gitRead(folder, [...CHECK_IGNORE, ...more], options).catch(() => null);
    if (result?.code === 1) break;
    if (result && result.code !== 0) failure = result.stderr.trim() || "Git did not answer in time.";
    if (result?.code !== 0) continue;
    const ignored = parseCheckIgnore(result.stdout);
    // If a repository ignores the whole folder, its rules for the files in it don't count.
    if (!ignored.delete("")) return ignored;
    const isTop = isTopOfWorkTree(folder);
    return (await (mustAnswer ? isTop : isTop.catch(() => false))) ? ignored : new Set();
  }
  if (mustAnswer && failure && !NO_REPOSITORY.test(failure)) throw new Error(failure);
  return new Set();
}

async function isTopOfWorkTree(folder: string): Promise<boolean> {
  const options = { timeoutMs: CHECK_LIMIT_MS, check: true };
  return (await gitRead(folder, ["rev-parse", "--show-prefix"], options)).stdout.trim() === "";
}
