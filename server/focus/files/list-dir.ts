import type { Dirent } from "node:fs";
import { lstat, readdir, realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { comparePaths } from "../../../common/focus/compare-paths.js";
import { HEAVY_FOLDER_NAMES } from "../../../common/focus/snapshots.js";
import { gitRead } from "../../agents/git/run-git.js";
import { foldersOf } from "../../lib/folders-of.js";
import { isInside } from "../../lib/paths-inside.js";
import { toFileOpError } from "./read-file.js";
import { gitStatusLetters, type StatusLetter } from "./status-letters.js";
import { resolveInWorkspace } from "./workspace-path.js";

const MAX_ENTRIES = 5_000;
const heavy: ReadonlySet<string> = new Set(HEAVY_FOLDER_NAMES);

export interface DirEntry {
  name: string;
  path: string;
  kind: "dir" | "file";
  /** In bytes. Null for folders, and for symlinks that are broken or point out of the working folder. */
  size: number | null;
  git: StatusLetter | null;
  ignored: boolean;
  /** Whether any file in the folder has changed, at any depth. */
  dirty: boolean;
}

export interface DirListing {
  entries: DirEntry[];
  /** How many entries were left out because there are too many. */
  truncated: number;
  repo: boolean;
}

interface FoundEntry {
  name: string;
  kind: "dir" | "file";
  isOutside: boolean;
}

export async function listWorkspaceDir(folder: string, path: string): Promise<DirListing> {
  const { realRoot, abs, rel } = await resolveInWorkspace(folder, path);
  const found = await readdir(abs, { withFileTypes: true }).catch((error: unknown) => {
    throw toFileOpError(error);
  });
  const all = await Promise.all(
    found.filter(({ name }) => name !== ".git").map((entry) => classifyEntry(realRoot, abs, entry)),
  );
  all.sort((a, b) => (a.kind === b.kind ? comparePaths(a.name, b.name) : a.kind === "dir" ? -1 : 1));
  const kept = all.slice(0, MAX_ENTRIES);
  const prefix = rel && `${rel}/`;
  const [letters, ignored, sizes] = await Promise.all([
    // List the files even if git fails. If that is because the user must allow the folder first, another notice says
    // so.
    gitStatusLetters(realRoot).catch(() => null),
    ignoredEntryNames(realRoot, prefix, kept),
    Promise.all(kept.map((entry) => sizeOf(join(abs, entry.name), entry))),
  ]);
  const dirty = foldersOf(letters?.keys() ?? []);
  const entries = kept.map(({ name, kind }, index): DirEntry => {
    const path = prefix + name;
    return {
      name,
      path,
      kind,
      size: sizes[index] ?? null,
      git: (kind === "file" && letters?.get(path)) || null,
      ignored: ignored.has(name),
      dirty: kind === "dir" && dirty.has(path),
    };
  });
  return { entries, truncated: all.length - kept.length, repo: letters !== null };
}

/**
 * Returns whether an entry is a folder or a file. A symlink counts as what it points to, or as a file if that is
 * outside the working folder.
 */
async function classifyEntry(realRoot: string, folder: string, entry: Dirent): Promise<FoundEntry> {
  const { name } = entry;
  const kindOf = (found: { isDirectory(): boolean }) => (found.isDirectory() ? "dir" : "file");
  if (!entry.isSymbolicLink()) return { name, kind: kindOf(entry), isOutside: false };
  const target = await realpath(join(folder, name)).catch(() => null);
  if (target === null || !isInside(target, realRoot)) return { name, kind: "file", isOutside: true };
  const kind = await stat(target).then(kindOf, () => "file" as const);
  return { name, kind, isOutside: false };
}

async function sizeOf(path: string, { kind, isOutside }: FoundEntry): Promise<number | null> {
  if (kind === "dir" || isOutside) return null;
  const stats = await stat(path).catch(() => lstat(path).catch(() => null));
  return stats?.size ?? null;
}

/**
 * Returns the names that git ignores. Folders that are never searched, such as `node_modules`, count as ignored too.
 */
export async function ignoredEntryNames(
  realRoot: string,
  prefix: string,
  entries: readonly { name: string; kind: "dir" | "file" }[],
): Promise<ReadonlySet<string>> {
  const ignored = new Set(
    entries.filter(({ name, kind }) => kind === "dir" && heavy.has(name)).map(({ name }) => name),
  );
  if (entries.length === 0) return ignored;
  const input = entries.map(({ name }) => `./${prefix}${name}\0`).join("");
  const question = gitRead(realRoot, ["check-ignore", "-z", "--stdin"], { timeoutMs: 10_000, input });
  const answer = await question.catch(() => null);
  if (answer?.code !== 0) return ignored;
  for (const path of answer.stdout.split("\0")) if (path) ignored.add(path.slice(path.lastIndexOf("/") + 1));
  return ignored;
}
