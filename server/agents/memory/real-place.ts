import type { BigIntStats } from "node:fs";
import { lstat, realpath } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isMissing } from "../../lib/file-error.js";
import { entryExists } from "../../lib/file-there.js";
import { isInside } from "../../lib/paths-inside.js";

/**
 * Where a path of a workspace leads, be the file there or not; null when that is outside or can't be told. A
 * repository may hold links to anywhere, also to places where nothing is yet.
 */
export async function realPlaceIn(workspace: string, path: string): Promise<string | null> {
  try {
    const missing: string[] = [];
    let known = join(workspace, path);
    while (!(await entryExists(known))) {
      missing.unshift(basename(known));
      known = dirname(known);
    }
    const [top, place] = await Promise.all([realpath(workspace), realpath(known)]);
    return isInside(place, top) ? join(place, ...missing) : null;
  } catch {
    return null;
  }
}

export interface Place {
  path: string;
  /** Null where no plain file is. */
  stats: BigIntStats | null;
}

/** The same for many files, of which most lie in few folders. */
export function placeFinder(workspace: string): (path: string) => Promise<Place | null> {
  const folders = new Map<string, Promise<string | null>>();
  return async (path) => {
    const stats = await lstat(join(workspace, path), { bigint: true }).catch((error: unknown) =>
      isMissing(error) ? null : undefined,
    );
    // A link, or something that can't be looked at.
    if (stats === undefined || stats?.isSymbolicLink()) {
      const place = await realPlaceIn(workspace, path);
      return place === null ? null : { path: place, stats: null };
    }
    const above = dirname(path);
    const folder = folders.get(above) ?? realPlaceIn(workspace, above);
    folders.set(above, folder);
    const place = await folder;
    return place === null
      ? null
      : { path: join(place, basename(path)), stats: stats?.isFile() ? stats : null };
  };
}
