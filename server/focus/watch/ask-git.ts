import { gitRead } from "../../agents/git/run-git.js";
import { type GitPath, terminated } from "../git-path.js";

const LOOK_MS = 5_000;
const IGNORED_MS = 10_000;

/** Fails for a folder that git may not be asked about before the user allows it. */
export async function isInsideWorkTree(folder: string): Promise<boolean> {
  const args = ["rev-parse", "--is-inside-work-tree"];
  const { code, stdout } = await gitRead(folder, args, { timeoutMs: LOOK_MS });
  return code === 0 && stdout.trim() === "true";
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
  // With its index, git refuses the whole question for one path in a submodule.
  for (const more of evenTracked ? [["--no-index"]] : [[], ["--no-index"]]) {
    const result = await gitRead(folder, ["check-ignore", "-z", "--stdin", ...more], {
      timeoutMs: IGNORED_MS,
      encoding: "latin1",
      // The dot keeps names apart from git's own signs, and by itself it asks about the folder.
      input: terminated([".", ...paths.map((path) => `./${path}`)]),
    }).catch(() => null);
    if (result?.code === 0) return namedIn(result.stdout);
    if (result?.code === 1) break;
  }
  return new Set();
}

function namedIn(output: string): Set<GitPath> {
  const named = output.split("\0").filter(Boolean);
  // A repository that ignores the whole folder says nothing about the files in it.
  return new Set(named.includes(".") ? [] : named.map((path) => path.slice("./".length)));
}
