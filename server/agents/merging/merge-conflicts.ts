import { gitRead } from "../git/run-git.js";

/** Whether the output of a merge, in English, tells of conflicts rather than of a refusal. */
export function isConflictOutput(output: string): boolean {
  return /^CONFLICT \(/m.test(output) || output.includes("Automatic merge failed");
}

/** The paths that a merge left unsolved in a folder. Git's own words name those of some conflicts only. */
export async function conflictFilesOf(folder: string): Promise<string[]> {
  const args = ["diff", "--name-only", "--diff-filter=U", "-z"];
  const { stdout } = await gitRead(folder, args);
  return [...new Set(stdout.split("\0").filter(Boolean))];
}

/** Whether the memory tool keeps a file: there is a rule for merging each of those. */
export function isMemoryPath(path: string): boolean {
  return path.split("/").includes(".skerrow");
}
