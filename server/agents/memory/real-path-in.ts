import type { BigIntStats } from "node:fs";
import { lstat, realpath } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isMissing } from "../../lib/file-error.js";
import { entryExists } from "../../lib/file-there.js";
import { isInside } from "../../lib/paths-inside.js";

/**
 * Returns the real path of a file in a workspace, even if the file doesn't exist. Null if the path leads out of the
 * workspace or can't be determined, for example because it contains a link to a path where nothing exists yet.
 */
export async function realPathIn(workspace: string, path: string): Promise<string | null> {
  try {
    const missing: string[] = [];
    let known = join(workspace, path);
    while (!(await entryExists(known))) {
      missing.unshift(basename(known));
      known = dirname(known);
    }
    const [top, realPath] = await Promise.all([realpath(workspace), realpath(known)]);
    return isInside(realPath, top) ? join(realPath, ...missing) : null;
  } catch {
    return null;
  }
}

export interface RealPath {
  path: string;
  /** Null if there is no regular file. */
  stats: BigIntStats | null;
}

/**
 * Returns a function like `realPathIn` for many files. It resolves each folder only once, and also returns the file's
 * stats.
 */
export function realPathFinder(workspace: string): (path: string) => Promise<RealPath | null> {
  const folders = new Map<string, Promise<string | null>>();
  return async (path) => {
    const stats = await lstat(join(workspace, path), { bigint: true }).catch((error: unknown) =>
      isMissing(error) ? null : undefined,
    );
    // Resolve the whole path if the file is a link or can't be read. For other files, resolving the folder is enough.
    if (stats === undefined || stats?.isSymbolicLink()) {
      const realPath = await realPathIn(workspace, path);
      return realPath === null ? null : { path: realPath, stats: null };
    }
    const above = dirname(path);
    const folder = folders.get(above) ?? realPathIn(workspace, above);
    folders.set(above, folder);
    const realPath = await folder;
    return realPath === null
      ? null
      : { path: join(realPath, basename(path)), stats: stats?.isFile() ? stats : null };
  };
}
