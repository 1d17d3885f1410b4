import { digestOf } from "../entry.js";

/** What `git ls-files -s -z` prints: "<mode> <object> <stage>\t<path>", each ended by a NUL. */
export const LIST_INDEX = ["ls-files", "-s", "-z"] as const;

const GITLINK_MODE = "160000 ";

/**
 * The lines of submodules and of embedded repositories. Searched instead of split: the listing of a large
 * repository has a line for each of its files, and all terminals wait meanwhile.
 */
function gitlinkLines(listing: string): string[] {
  return linesAt(listing, GITLINK_MODE, (start, at) => start === at);
}

export function gitlinkPaths(listing: string): string[] {
  return gitlinkLines(listing).map((line) => line.slice(line.indexOf("\t") + 1));
}

/** Changes when the index names other submodules, or other contents of the tracked hooks. */
export function gitlinksDigest(listing: string, trackedHooks: readonly string[]): string {
  const hooks = trackedHooks.flatMap((path) =>
    linesAt(listing, `\t${path}\0`, (start, at) => listing.indexOf("\t", start) === at),
  );
  return digestOf([...gitlinkLines(listing), "", ...hooks].join("\0"));
}

function linesAt(text: string, needle: string, isMatch: (start: number, at: number) => boolean): string[] {
  const lines: string[] = [];
  for (let at = text.indexOf(needle); at !== -1; at = text.indexOf(needle, at + 1)) {
    const start = at === 0 ? 0 : text.lastIndexOf("\0", at - 1) + 1;
    const end = text.indexOf("\0", start);
    if (isMatch(start, at)) lines.push(text.slice(start, end === -1 ? undefined : end));
  }
  return lines;
}
