import { askRepo } from "./ask-git.js";

/**
 * The numbers of the lines that git left in a file in conflict. A row of "=" can also underline a heading. Git looks by
 * itself, since it merges the lines of files that no editor shows as text, such as drawings and very long ones.
 */
export async function findConflictMarkers(folder: string, path: string): Promise<number[]> {
  const grep = ["--literal-pathspecs", "grep", "--text", "-n", "-h", "--no-column", "--no-color"];
  const { stdout } = await askRepo(folder, [...grep, "-E", "-e", "^(<{7}|>{7})", "--", path], 10_000);
  return [...stdout.matchAll(/^(\d+):[<>]{7}/gm)].map(([, line]) => Number(line));
}
