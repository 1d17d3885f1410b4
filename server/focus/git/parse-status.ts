import { comparePaths } from "../../../common/focus/compare-paths.js";
import type { GitFileChange, GitStatus } from "../../../common/focus/git.js";
import { threadSlices } from "../../agents/git/thread-time.js";

export type LineCounts = ReadonlyMap<string, Pick<GitFileChange, "added" | "removed">>;

/** After this many records, checks whether it is time to let other requests run. There can be tens of thousands. */
const RECORDS_AT_ONCE = 1_000;
const UNKNOWN = { added: null, removed: null };

export const EMPTY_STATUS: GitStatus = {
  isRepo: false,
  branch: null,
  upstream: null,
  ahead: 0,
  behind: 0,
  detached: false,
  lock: false,
  merging: false,
  stagedOutside: 0,
  staged: [],
  unstaged: [],
  untracked: [],
  conflicted: [],
};

/** Parses `git diff --numstat -z`. Binary files have "-" instead of counts. */
export function parseNumstat(output: string): LineCounts {
  const counts = new Map<string, Pick<GitFileChange, "added" | "removed">>();
  const records = output.split("\0").values();
  const numberOf = (word: string) => (word === "-" ? null : Number(word));
  for (const record of records) {
    const [added = "", removed = "", ...path] = record.split("\t");
    if (path.length === 0) continue;
    let name = path.join("\t");
    if (name === "") {
      // A renamed file is followed by records with its old and its new name.
      records.next();
      name = records.next().value ?? "";
    }
    counts.set(name, { added: numberOf(added), removed: numberOf(removed) });
  }
  return counts;
}

/**
 * Parses `git status --porcelain=v2 -z --branch`. Git's paths are relative to the repository, ours to the folder at
 * `prefix`.
 */
export async function parseStatus(
  output: string,
  { prefix, staged, unstaged }: { prefix: string; staged: LineCounts; unstaged: LineCounts },
): Promise<GitStatus> {
  const status: GitStatus = {
    ...EMPTY_STATUS,
    isRepo: true,
    staged: [],
    unstaged: [],
    untracked: [],
    conflicted: [],
  };
  const below = (path: string) => (path.startsWith(prefix) ? path.slice(prefix.length) : null);
  const records = output.split("\0");
  const slice = threadSlices();
  for (let at = 0; at < records.length; at++) {
    if (at % RECORDS_AT_ONCE === 0 && slice.isOver()) await slice.next();
    const record = records[at] ?? "";
    const kind = record.slice(0, 2);
    if (kind === "? ") {
      const path = below(record.slice(2));
      if (path !== null) status.untracked.push(untracked(path, "?"));
    } else if (kind === "# ") readHeader(status, record);
    else if (kind === "u ") {
      const path = below(afterFields(record, 10));
      if (path !== null) status.conflicted.push({ path, status: "U", ...UNKNOWN });
    } else if (kind === "1 " || kind === "2 ") {
      const path = below(afterFields(record, kind === "1 " ? 8 : 9));
      // A renamed file is followed by its old path.
      const origin = kind === "2 " ? below(records[++at] ?? "") : null;
      if (path === null) continue;
      const from = origin === null ? {} : { from: origin };
      const [, , x = ".", y = ".", , isRepository] = record;
      const entry = (letter: string, counts: LineCounts): GitFileChange => ({
        path,
        status: letter,
        ...from,
        ...(isRepository === "S" ? { ...UNKNOWN, isRepository: true } : (counts.get(path) ?? UNKNOWN)),
      });
      if (x !== ".") status.staged.push(entry(x, staged));
      if (y !== ".") status.unstaged.push(entry(y, unstaged));
    }
  }
  for (const list of [status.staged, status.unstaged, status.untracked, status.conflicted]) {
    if (slice.isOver()) await slice.next();
    sortByPath(list);
  }
  return status;
}

/**
 * Returns the entry for an untracked path. If the path has a "/" at the end, it is a nested repository, whose files git
 * doesn't list.
 */
export function untracked(path: string, status: string): GitFileChange {
  const isRepository = path.endsWith("/");
  return {
    path: isRepository ? path.slice(0, -1) : path,
    status,
    ...UNKNOWN,
    ...(isRepository && { isRepository }),
  };
}

/** Returns the path, which follows after `count` fields. */
function afterFields(record: string, count: number): string {
  let at = 0;
  for (let field = 0; field < count; field++) at = record.indexOf(" ", at) + 1;
  return record.slice(at);
}

function readHeader(status: GitStatus, record: string): void {
  const [, key, ...words] = record.split(" ");
  const value = words.join(" ");
  if (key === "branch.head") {
    status.detached = value === "(detached)";
    status.branch = status.detached ? null : value;
  }
  if (key === "branch.upstream") status.upstream = value;
  if (key === "branch.ab") {
    const [, ahead, behind] = /^\+(\d+) -(\d+)/.exec(value) ?? [];
    status.ahead = Number(ahead ?? 0);
    status.behind = Number(behind ?? 0);
  }
}

export function sortByPath<T extends { path: string }>(list: T[]): T[] {
  return list.sort((a, b) => comparePaths(a.path, b.path) || (a.path < b.path ? -1 : 1));
}
