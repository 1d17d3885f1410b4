import { comparePaths } from "../../../common/focus/compare-paths.js";
import type { GitFileChange, GitStatus } from "../../../common/focus/git.js";

export type LineCounts = ReadonlyMap<string, Pick<GitFileChange, "added" | "removed">>;

const UNKNOWN = { added: null, removed: null };

export const EMPTY_STATUS: GitStatus = {
  isRepo: false,
  branch: null,
  upstream: null,
  ahead: 0,
  behind: 0,
  detached: false,
  lock: false,
  staged: [],
  unstaged: [],
  untracked: [],
  conflicted: [],
};

/** Reads `git diff --numstat -z`. The counts of a binary file are "-". */
export function parseNumstat(output: string): LineCounts {
  const counts = new Map<string, Pick<GitFileChange, "added" | "removed">>();
  const records = output.split("\0").values();
  const numberOf = (word: string) => (word === "-" ? null : Number(word));
  for (const record of records) {
    const [added = "", removed = "", ...path] = record.split("\t");
    if (path.length === 0) continue;
    let name = path.join("\t");
    if (name === "") {
      // A renamed file: its old and its new name follow in records of their own.
      records.next();
      name = records.next().value ?? "";
    }
    counts.set(name, { added: numberOf(added), removed: numberOf(removed) });
  }
  return counts;
}

/**
 * Reads `git status --porcelain=v2 -z --branch`. Its paths begin at the repository's top, ours at the folder whose
 * `prefix` is given.
 */
export function parseStatus(
  output: string,
  { prefix, staged, unstaged }: { prefix: string; staged: LineCounts; unstaged: LineCounts },
): GitStatus {
  const status: GitStatus = {
    ...EMPTY_STATUS,
    isRepo: true,
    staged: [],
    unstaged: [],
    untracked: [],
    conflicted: [],
  };
  const below = (path: string) => (path.startsWith(prefix) ? path.slice(prefix.length) : null);
  const records = output.split("\0").values();
  for (const record of records) {
    const kind = record.slice(0, 2);
    if (kind === "# ") {
      readHeader(status, record);
      continue;
    }
    const isRenamed = kind === "2 ";
    const origin = isRenamed ? below(records.next().value ?? "") : null;
    const path = below(afterFields(record, FIELDS[kind] ?? 0));
    if (path === null || !(kind in FIELDS)) continue;
    if (kind === "? ") status.untracked.push({ path, status: "?", ...UNKNOWN });
    else if (kind === "u ") status.conflicted.push({ path, status: "U", ...UNKNOWN });
    else {
      const from = origin === null ? {} : { from: origin };
      const [, , x = ".", y = "."] = record;
      const entry = (letter: string, counts: LineCounts): GitFileChange => ({
        path,
        status: letter,
        ...from,
        ...(counts.get(path) ?? UNKNOWN),
      });
      if (x !== ".") status.staged.push(entry(x, staged));
      if (y !== ".") status.unstaged.push(entry(y, unstaged));
    }
  }
  for (const list of [status.staged, status.unstaged, status.untracked, status.conflicted]) sortByPath(list);
  return status;
}

/** How many fields stand before the path. */
const FIELDS: Record<string, number> = { "1 ": 8, "2 ": 9, "u ": 10, "? ": 1 };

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
