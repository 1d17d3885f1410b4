import { gitRead } from "./run-git.js";

/** Those of the paths that git is told to ignore. It never ignores what it tracks. */
export async function ignoredAmong(
  repo: string,
  paths: readonly string[],
  signal?: AbortSignal,
): Promise<string[]> {
  if (paths.length === 0) return [];
  const input = paths.join("\0");
  const { code, stdout } = await gitRead(repo, ["check-ignore", "-z", "--stdin"], { input, signal });
  // 1 says that it ignores none of them.
  if (code !== 0 && code !== 1) throw new Error(`git can't say what it ignores in ${repo}`);
  return stdout.split("\0").filter(Boolean);
}
