import { setImmediate as nextTurn } from "node:timers/promises";
import { digestOf } from "../../../lib/digest.js";

/** Makes git print "<mode> <object> <stage>\t<path>" for each file, each ended by a NUL. */
export const LIST_INDEX = ["ls-files", "-s", "-z"] as const;

const GITLINK_MODE = "160000 ";

/**
 * How many characters of a listing to search at once. A listing has a line for each file of a repository, and searching
 * a long one as a whole would block every terminal.
 */
const SEARCHED_AT_ONCE = 256 * 1024;

/**
 * Matches names that lead out of the folder, or into its git folder. Git itself never stores such a name, but if an
 * index contains one, git uses it.
 */
const LEADS_OUT =
  process.platform === "win32"
    ? /\t(?:[/\\]|[^/\\\0]:)|[\t/\\](?:\.\.|\.git|git~1)(?=[/\\\0])/gi
    : /\t\/|[\t/](?:\.\.|\.git)(?=[/\0])/gi;
const LONGEST_MATCH = "/.git/".length;
const SHOWN_PATHS = 20;

/** Returns the first names that lead out of the work tree or into a git folder. */
export async function namesLeadingOut(listing: string): Promise<string[]> {
  const names = new Set<string>();
  for (let from = 0; from < listing.length && names.size < SHOWN_PATHS; from += SEARCHED_AT_ONCE) {
    if (from > 0) await nextTurn();
    const part = listing.slice(from, from + SEARCHED_AT_ONCE + LONGEST_MATCH);
    for (const { index } of part.matchAll(LEADS_OUT)) {
      const line = lineAround(listing, from + index);
      names.add(line.slice(line.indexOf("\t") + 1));
      if (names.size === SHOWN_PATHS) break;
    }
  }
  return [...names];
}

function lineAround(text: string, at: number): string {
  const start = at === 0 ? 0 : text.lastIndexOf("\0", at - 1) + 1;
  const end = text.indexOf("\0", start);
  return text.slice(start, end === -1 ? undefined : end);
}

/** Returns the lines of submodules and of embedded repositories. */
export function gitlinkLines(listing: string): Promise<string[]> {
  return linesAt(listing, GITLINK_MODE, (start, at) => start === at);
}

export function gitlinkPaths(gitlinks: readonly string[]): string[] {
  return gitlinks.map((line) => line.slice(line.indexOf("\t") + 1));
}

/** Returns a digest that changes if the index names other submodules, or if a tracked hook changes. */
export async function gitlinksDigest(
  { listing, gitlinks }: { listing: string; gitlinks: readonly string[] },
  trackedHooks: readonly string[],
): Promise<string> {
  const hooks: string[] = [];
  for (const path of trackedHooks) {
    const isWhole = (start: number, at: number) => listing.indexOf("\t", start) === at;
    hooks.push(...(await linesAt(listing, `\t${path}\0`, isWhole)));
  }
  return digestOf([...gitlinks, "", ...hooks].join("\0"));
}

async function linesAt(
  text: string,
  needle: string,
  isMatch: (start: number, at: number) => boolean,
): Promise<string[]> {
  const lines: string[] = [];
  for (let from = 0; from < text.length; from += SEARCHED_AT_ONCE) {
    if (from > 0) await nextTurn();
    // Make the part a little longer, to find a match that begins at its very end.
    const part = text.slice(from, from + SEARCHED_AT_ONCE + needle.length - 1);
    for (let found = part.indexOf(needle); found !== -1; found = part.indexOf(needle, found + 1)) {
      const at = from + found;
      const start = at === 0 ? 0 : text.lastIndexOf("\0", at - 1) + 1;
      if (isMatch(start, at)) lines.push(lineAround(text, at));
    }
  }
  return lines;
}
