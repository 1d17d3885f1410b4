import { gitRead } from "./run-git.js";

/** Returns those of the paths that git ignores. Tracked files are never ignored. */
export async function ignoredAmong(
  repo: string,
  paths: readonly string[],
  signal?: AbortSignal,
): Promise<string[]> {
  if (paths.length === 0) return [];
  const input = paths.join("\0");
  const { code, stdout } = await gitRead(repo, ["check-ignore", "-z", "--stdin"], { input, signal });
  // Exit code 1 means that git ignores none of the paths.
  if (code !== 0 && code !== 1) throw new Error(`git can't say what it ignores in ${repo}`);
  return stdout.split("\0").filter(Boolean);
}
