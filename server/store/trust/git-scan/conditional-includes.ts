import { dirname, parse, resolve } from "node:path";
import { FILES_AT_ONCE, GIT_CALLS_AT_ONCE, mapInParallel } from "../map-in-parallel.js";
import { type GitSetting, INCLUDE_ROUNDS, includeTarget, parseSettings } from "./git-folders.js";
import { isInclude, isTooLong } from "./git-rules.js";
import { leadsThroughProcess } from "./leads-through-process.js";
import { runScanGit } from "./run-scan-git.js";

/** A setting and the file that contains it. */
export interface FiledSetting extends GitSetting {
  file: string;
}

export interface Included {
  settings: FiledSetting[];
  /** All files that an include names, even missing ones. */
  files: string[];
  /** Files that git didn't read in time. */
  unread: string[];
  /** Includes for which git may read another file than the scan does. */
  moving: string[];
}

/**
 * Reads what a repository's settings include under a condition that isn't met here. It may be met on a card's branch,
 * and git would use those settings while it creates the card's worktree.
 */
export async function readOtherIncludes(
  own: readonly FiledSetting[],
  alreadyRead: ReadonlySet<string>,
  deadline: number,
): Promise<Included> {
  const found: Included = { settings: [], files: [], unread: [], moving: [] };
  const seen = new Set([...alreadyRead].map((file) => resolve(file)));
  let includes = own.filter(({ key }) => isInclude(key));
  for (let round = 0; round < INCLUDE_ROUNDS && includes.length > 0; round++) {
    const named = includes.map(({ value, file }) => includeTarget(value, dirname(file)));
    found.files.push(...named);
    const areMoving = await mapInParallel(includes, FILES_AT_ONCE, isMoving);
    found.moving.push(...includes.filter((_, index) => areMoving[index]).map(({ value }) => value));
    const files = [...new Map(named.map((file) => [resolve(file), file]))].filter(([key]) => !seen.has(key));
    for (const [key] of files) seen.add(key);
    const read = await mapInParallel(files, GIT_CALLS_AT_ONCE, async ([, file]) => {
      const settings = await readSettings(file, deadline);
      if (settings === null) found.unread.push(file);
      return settings ?? [];
    });
    found.settings.push(...read.flat());
    includes = read.flat().filter((setting) => isInclude(setting.key) && !isTooLong(setting));
  }
  return found;
}

/**
 * Checks whether git may read another file than the scan does. Only git knows where it is installed and where other
 * users have their home folders.
 */
async function isMoving({ value, file }: FiledSetting): Promise<boolean> {
  return /^(?:%\(prefix\)|~[^/])/.test(value) || leadsThroughProcess(includeTarget(value, dirname(file)));
}

/**
 * Returns the settings in a file. Null if git didn't answer in time. Empty if git refuses the file, because it then
 * refuses every command and runs nothing.
 */
async function readSettings(file: string, deadline: number): Promise<FiledSetting[] | null> {
  const args = ["config", "--file", file, "--no-includes", "--list", "-z"];
  const { code, stdout } = await runScanGit(parse(resolve(file)).root, args, { deadline });
  if (code === -1) return null;
  return code === 0 ? parseSettings(stdout).map((setting) => ({ ...setting, file })) : [];
}
