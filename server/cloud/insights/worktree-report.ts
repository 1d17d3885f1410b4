import { basename } from "node:path";
import { gitRead } from "../../agents/git/run-git.js";
import { besides } from "../../agents/memory/clear-synced-files.js";
import { entryExists } from "../../lib/file-there.js";
import { readGit } from "./read-git.js";

export interface ChangedFile {
  /** Git's one or two letters. */
  status: string;
  file: string;
  /** Lines; null for a binary file, or when that isn't known. */
  added: number | null;
  removed: number | null;
}

export interface WorktreeReport {
  path: string;
  exists: boolean;
  branch: string | null;
  /** The card that it was made for. */
  cardId: string | null;
  /** The first of them. */
  changed: ChangedFile[];
  changedCount: number;
  recentCommits: { hash: string; subject: string }[];
  /** Only the old memory tool's own notes have changed. */
  onlySkerrowNoise: boolean;
}

const MAX_SHOWN = 50;

export async function worktreeDetail({ path }: { path: string }): Promise<WorktreeReport> {
  const name = basename(path);
  const cardId = /^[0-9a-f]{5}$/.test(name) ? name : null;
  const nothing = { branch: null, changed: [], changedCount: 0, recentCommits: [], onlySkerrowNoise: false };
  if (!path || !(await entryExists(path))) return { path, exists: false, cardId, ...nothing };
  const [files, counts, branch, log] = await Promise.all([
    changedFiles(path).catch(() => []),
    readGit(path, ["diff", "--numstat", "-z", "--no-renames", "--no-ext-diff", "--no-textconv", "HEAD"]),
    readGit(path, ["branch", "--show-current"]),
    readGit(path, ["log", "--format=%h%x00%s", "-5"]),
  ]);
  const countsOf = new Map(counts.split("\0").map(toCounts));
  const changed = files.slice(0, MAX_SHOWN).map(({ status, file }) => {
    const { added = null, removed = null } = countsOf.get(file) ?? {};
    return { status, file, added, removed };
  });
  const recentCommits = log
    .split("\n")
    .filter(Boolean)
    .map((line) => {
      const [hash = "", subject = ""] = line.split("\0");
      return { hash, subject };
    });
  const onlySkerrowNoise = files.length > 0 && files.every(isSkerrowNoise);
  const counted = { changed, changedCount: files.length, recentCommits, onlySkerrowNoise };
  return { path, exists: true, cardId, branch: branch || null, ...counted };
}

/**
 * Every changed file but the given ones. Fails when git can't say: a clean answer would let somebody's work be removed.
 */
export async function changedFiles(
  path: string,
  others: readonly string[] = [],
): Promise<Pick<ChangedFile, "status" | "file">[]> {
  const args = ["-c", "status.showUntrackedFiles=normal", "status", "--porcelain", "-z", "--no-renames"];
  const { stdout } = await gitRead(path, [...args, ...besides(others)], { timeoutMs: 10_000, check: true });
  return stdout
    .split("\0")
    .filter(Boolean)
    .map((record) => ({ status: record.slice(0, 2).trim(), file: record.slice(3) }));
}

export function isSkerrowNoise({ file }: Pick<ChangedFile, "file">): boolean {
  return file === ".skerrow" || file.startsWith(".skerrow/");
}

function toCounts(record: string): [string, Pick<ChangedFile, "added" | "removed">] {
  const [added = "-", removed = "-", ...name] = record.split("\t");
  const numberOf = (text: string) => (/^\d+$/.test(text) ? Number(text) : null);
  return [name.join("\t"), { added: numberOf(added), removed: numberOf(removed) }];
}
