import { gitRead } from "../../agents/git/run-git.js";
import type { GitPath } from "../git-path.js";

const LOOK_MS = 5_000;
const IGNORED_MS = 10_000;

/** Fails for a folder that git may not be asked about before the user allows it. */
export async function isInsideWorkTree(folder: string): Promise<boolean> {
  const args = ["rev-parse", "--is-inside-work-tree"];
  const { code, stdout } = await gitRead(folder, args, { timeoutMs: LOOK_MS });
  return code === 0 && stdout.trim() === "true";
}

export const CHECK_IGNORE = ["check-ignore", "-z", "--stdin"];

/** The dots keep names apart from git's own signs. */
export function ignoreQuestion(paths: readonly GitPath[]): string {
  return `./${paths.join("\0./")}\0`;
}

export function ignoreAnswer(output: string): Set<GitPath> {
  return new Set(
    output
      .split("\0")
      .filter(Boolean)
      .map((path) => path.slice("./".length)),
  );
}

interface IgnoredOptions {
  /** A file that git tracks counts as ignored too, if a rule names it. */
  evenTracked?: boolean;
}

/** The paths that the repository around a folder ignores; none when git can't say. */
export async function ignoredPaths(
  folder: string,
  paths: readonly GitPath[],
  { evenTracked = false }: IgnoredOptions = {},
): Promise<Set<GitPath>> {
  if (paths.length === 0) return new Set();
  const options = {
    timeoutMs: IGNORED_MS,
    encoding: "latin1",
    input: ignoreQuestion(["", ...paths]),
  } as const;
  // With its index, git refuses the whole question for one path in a submodule.
  for (const more of evenTracked ? [["--no-index"]] : [[], ["--no-index"]]) {
    const result = await gitRead(folder, [...CHECK_IGNORE, ...more], options).catch(() => null);
    if (result?.code === 1) break;
    if (result?.code !== 0) continue;
    const ignored = ignoreAnswer(result.stdout);
    // A repository that ignores the whole folder says nothing about the files in it.
    return ignored.delete("") && !(await isTopOfWorkTree(folder)) ? new Set() : ignored;
  }
  return new Set();
}

async function isTopOfWorkTree(folder: string): Promise<boolean> {
  const { code, stdout } = await gitRead(folder, ["rev-parse", "--show-prefix"], { timeoutMs: LOOK_MS });
  return code === 0 && stdout.trim() === "";
}
