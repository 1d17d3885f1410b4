import { homedir } from "node:os";
import { join } from "node:path";
import { entryExists } from "../../lib/file-there.js";
import { type ProcessResult, runProcess } from "../../lib/process/run-process.js";
import { getBundledSkillsDir, getCoworkerSkillsDir } from "../../store/paths.js";

const BELOW_A_HOME = [".claude", "skills", "dna", "detector"];

/** Returns the folder with the design skill's scripts that has all of these files; null if there is none. */
export async function findDetector(...files: readonly string[]): Promise<string | null> {
  const folders = [
    join(getCoworkerSkillsDir(), ...BELOW_A_HOME),
    join(homedir(), ...BELOW_A_HOME),
    join(getBundledSkillsDir(), "dna", "detector"),
  ];
  for (const folder of folders) {
    const found = await Promise.all(files.map((file) => entryExists(join(folder, file))));
    if (found.every(Boolean)) return folder;
  }
  return null;
}

/**
 * Runs a script of the design skill in its own process, because it reads whole sites and would otherwise block the
 * terminals.
 */
export function runDetectorScript(
  args: readonly string[],
  options: { timeoutMs: number; signal?: AbortSignal; input?: string },
): Promise<ProcessResult> {
  return runProcess(process.execPath, args, options);
}
