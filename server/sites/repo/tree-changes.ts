import { cloneGit } from "./clone-git.js";

/** A file as git stores it. */
export interface Entry {
  mode: string;
  sha: string;
}

export interface TreeChange {
  path: string;
  /** Null if the file is new. */
  old: Entry | null;
  /** Null if the file was deleted. */
  next: Entry | null;
}

/**
 * Returns the changes between two commits or trees. Pass "latin1" to compare their paths with those of `filesOf`, which
 * have that encoding.
 */
export async function changesBetween(
  dir: string,
  from: string,
  to: string,
  encoding?: "latin1",
): Promise<TreeChange[]> {
  const args = ["diff-tree", "-r", "-z", "--raw", "--no-renames", from, to];
  return parseChanges((await cloneGit(dir, args, { encoding })).stdout.split("\0"));
}

/** Parses git's raw format, in which the old and new entry come before their path. */
export function parseChanges(words: readonly string[]): TreeChange[] {
  const changes: TreeChange[] = [];
  for (let at = 0; at + 1 < words.length; at += 2) {
    const [oldMode = "", mode = "", oldSha = "", sha = ""] = (words[at] ?? "").slice(1).split(" ");
    changes.push({ path: words[at + 1] ?? "", old: entryOf(oldMode, oldSha), next: entryOf(mode, sha) });
  }
  return changes;
}

function entryOf(mode: string, sha: string): Entry | null {
  return /^0+$/.test(mode) ? null : { mode, sha };
}

export async function filesOf(dir: string, commit: string): Promise<Map<string, Entry>> {
  const { stdout } = await cloneGit(dir, ["ls-tree", "-r", "-z", commit], { encoding: "latin1" });
  const files = new Map<string, Entry>();
  for (const line of stdout.split("\0")) {
    const [, mode = "", sha = "", path = ""] = /^(\d+) \w+ (\w+)\t([\s\S]*)$/.exec(line) ?? [];
    if (path) files.set(path, { mode, sha });
  }
  return files;
}

/** Returns the input for `git update-index --index-info`. */
export function indexInfo(entries: Iterable<readonly [path: string, entry: Entry | null]>): string {
  let info = "";
  for (const [path, entry] of entries)
    info += `${entry?.mode ?? "0"} ${entry?.sha ?? "0".repeat(40)}\t${path}\0`;
  return info;
}

export function isSameEntry(a: Entry | null | undefined, b: Entry | null | undefined): boolean {
  return a?.sha === b?.sha && a?.mode === b?.mode;
}
