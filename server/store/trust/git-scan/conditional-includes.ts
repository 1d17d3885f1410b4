import { dirname, parse, resolve } from "node:path";
import { GIT_CALLS_AT_ONCE, mapSideBySide } from "../side-by-side.js";
import { type GitSetting, INCLUDE_ROUNDS, includeTarget, parseSettings } from "./git-folders.js";
import { isInclude } from "./git-rules.js";
import { runScanGit } from "./run-scan-git.js";

/** A setting, and the file that it stands in. */
export interface FiledSetting extends GitSetting {
  file: string;
}

export interface Included {
  settings: FiledSetting[];
  /** All files that an include names, also missing ones. */
  files: string[];
  /** Files that git did not read in time. */
  unread: string[];
}

/**
 * Reads what a repository's settings include under a condition that does not hold here. It may hold on the branch of a
 * card, and git runs what stands there while it still makes the card's worktree.
 */
export async function readOtherIncludes(
  own: readonly FiledSetting[],
  alreadyRead: ReadonlySet<string>,
  deadline: number,
): Promise<Included> {
  const found: Included = { settings: [], files: [], unread: [] };
  const seen = new Set([...alreadyRead].map((file) => resolve(file)));
  let named = targetsOf(own);
  for (let round = 0; round < INCLUDE_ROUNDS && named.length > 0; round++) {
    found.files.push(...named);
    const files = [...new Map(named.map((file) => [resolve(file), file]))].filter(([key]) => !seen.has(key));
    for (const [key] of files) seen.add(key);
    const read = await mapSideBySide(files, GIT_CALLS_AT_ONCE, async ([, file]) => {
      const settings = await readSettings(file, deadline);
      if (settings === null) found.unread.push(file);
      return settings ?? [];
    });
    found.settings.push(...read.flat());
    named = targetsOf(read.flat());
  }
  return found;
}

function targetsOf(settings: readonly FiledSetting[]): string[] {
  return settings
    .filter(({ key }) => isInclude(key))
    .map(({ value, file }) => includeTarget(value, dirname(file)));
}

/** None in a file that git would refuse: it then refuses every command, and runs nothing. Null for no answer. */
async function readSettings(file: string, deadline: number): Promise<FiledSetting[] | null> {
  const args = ["config", "--file", file, "--no-includes", "--list", "-z"];
  const { code, stdout } = await runScanGit(parse(resolve(file)).root, args, { deadline });
  if (code === -1) return null;
  return code === 0 ? parseSettings(stdout).map((setting) => ({ ...setting, file })) : [];
}
