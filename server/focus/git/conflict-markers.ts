import { askRepo } from "./ask-git.js";

/**
 * Returns the line numbers of git's conflict markers in a file. Ignores rows of "=", which can also underline a
 * heading. Searches with git, because there can be conflicts in files that Focus doesn't show as text, such as SVG
 * images.
 */
export async function findConflictMarkers(folder: string, path: string): Promise<number[]> {
  const grep = ["--literal-pathspecs", "grep", "--text", "-n", "-h", "--no-column", "--no-color"];
  const { stdout } = await askRepo(folder, [...grep, "-E", "-e", "^(<{7}|>{7})", "--", path], 10_000);
  return [...stdout.matchAll(/^(\d+):[<>]{7}/gm)].map(([, line]) => Number(line));
}
