import { readdir, readlink, realpath } from "node:fs/promises";
import { basename, dirname, join, relative, resolve, sep } from "node:path";
import { isInside } from "../../../lib/paths-inside.js";
import { trustEntry } from "../entry.js";
import { FILES_AT_ONCE, mapInParallel } from "../map-in-parallel.js";
import type { FolderTrustEntry } from "../types.js";
import { type GitFolders, includeTarget } from "./git-folders.js";

/** The operating system follows at most this many links in one path. */
const MAX_LINKS = 40;

/** Returns where a path leads, even if nothing is there yet, because a pull may create it. */
export function resolveTarget(path: string): Promise<string> {
  return followLinks(path, 0);
}

async function followLinks(path: string, links: number): Promise<string> {
  const found = await realpath(path).catch(() => null);
  if (found !== null || links > MAX_LINKS || dirname(path) === path) return found ?? path;
  const folder = await followLinks(dirname(path), links);
  const target = await readlink(path).catch(() => null);
  return target === null ? join(folder, basename(path)) : followLinks(resolve(folder, target), links + 1);
}

/**
 * Returns the path under which a pull can write to a file or folder. Null if a pull can't do that, because the target
 * is outside the work trees or below a `.git`, which git protects.
 */
export function pulledPath(target: string, workTrees: readonly string[]): string | null {
  const paths = workTrees.filter((top) => isInside(target, top)).map((top) => relative(top, target) || ".");
  return paths.find((path) => !path.split(sep).some((name) => name.toLowerCase() === ".git")) ?? null;
}

/**
 * Returns the work trees that a pull in this repository writes to, including the main checkout of a linked worktree.
 */
export function pulledWorkTrees(
  repository: GitFolders & { topLevel: string; hasWorkTree: boolean },
): string[] {
  const { commonDir, topLevel, hasWorkTree } = repository;
  const main = basename(commonDir) === ".git" ? [dirname(commonDir)] : [];
  return [...new Set([...(hasWorkTree ? [topLevel] : []), ...main])];
}

export interface GitPaths extends GitFolders {
  workTrees: readonly string[];
  /** The folders that git runs hooks from. */
  hooks: readonly string[];
  includes: readonly { value: string; file: string }[];
}

/**
 * Finds settings and programs that git would read from files that a pull writes. Git uses them right after the pull,
 * when nobody can ask the user any more.
 */
export async function findPulledPaths(
  { gitDir, commonDir, workTrees, hooks, includes }: GitPaths,
  shown: (path: string) => string,
): Promise<FolderTrustEntry[]> {
  const finding = (key: string, value: string, source: string, when: string) =>
    trustEntry({ group: "git-settings", key, value, source, when });
  const folders = [...new Set([gitDir, commonDir])].flatMap((folder) => pulledPath(folder, workTrees) ?? []);
  if (folders.length > 0) {
    const when = "a pull can bring settings and hooks there, which git runs at once";
    return folders.map((folder) =>
      Object.freeze({ ...finding("git folder", folder, ".git", when), isRare: true }),
    );
  }
  const found = await Promise.all([
    ...includes.map(async ({ value, file }) => {
      const target = await resolveTarget(includeTarget(value, dirname(file)));
      const when = "git reads more settings there, which a pull can change";
      return pulledPath(target, workTrees) ? [finding("include.path", value, shown(file), when)] : [];
    }),
    // Skip a folder of hooks that a pull can write to, because it is reported with the setting that names it.
    ...hooks
      .filter((folder) => !pulledPath(folder, workTrees))
      .map(async (folder) => {
        const names = (await readdir(folder).catch(() => [])).sort();
        const paths = [folder, ...names.map((name) => join(folder, name))];
        const targets = await mapInParallel(paths, FILES_AT_ONCE, resolveTarget);
        const links = paths.flatMap((path, index) => {
          const target = pulledPath(targets[index] ?? path, workTrees);
          if (!target) return [];
          const when = "git runs what lies there, which a pull can change";
          return Object.freeze({
            ...finding(`link ${basename(path)}`, target, shown(path), when),
            isRare: true,
          });
        });
        // If the folder itself is a link, everything in it is elsewhere, so report only the folder.
        return links[0]?.source === shown(folder) ? links.slice(0, 1) : links;
      }),
  ]);
  return found.flat();
}
