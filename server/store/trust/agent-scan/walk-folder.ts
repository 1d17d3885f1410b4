import type { Dirent } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";

export interface WalkItem {
  path: string;
  /** Below the folder where the walk began. */
  relative: string;
  name: string;
  /** A link that the walk follows counts as what it leads to. */
  kind: "folder" | "file" | "link";
}

export interface WalkOptions {
  /** Whether links to folders are entered; each folder once, so that a circle of links ends. */
  followLinks?: boolean;
  /** Whether to go into a folder that was just given. */
  enters?: (item: WalkItem) => boolean;
  /** Told of folders that can't be listed, the first one included. */
  onUnlisted?: (path: string, error: unknown) => void;
}

/**
 * Gives everything below a folder, in name order, each folder right before what it holds. The caller stops when
 * it has seen enough: folders that nobody vouched for can be of any size.
 */
export async function* walkFolder(folder: string, options: WalkOptions = {}): AsyncGenerator<WalkItem> {
  yield* walk(folder, "", options, new Set([await folderIdentity(folder)]));
}

async function* walk(
  folder: string,
  prefix: string,
  options: WalkOptions,
  entered: Set<string | null>,
): AsyncGenerator<WalkItem> {
  let entries: Dirent[];
  try {
    entries = await readdir(folder, { withFileTypes: true });
  } catch (error) {
    options.onUnlisted?.(folder, error);
    return;
  }
  entries.sort((a, b) => (a.name < b.name ? -1 : 1));
  for (const entry of entries) {
    const path = join(folder, entry.name);
    const relative = prefix + entry.name;
    const item: WalkItem = { path, relative, name: entry.name, kind: await kindOf(entry, path, options) };
    yield item;
    if (item.kind !== "folder" || options.enters?.(item) === false) continue;
    if (options.followLinks) {
      const identity = await folderIdentity(path);
      if (entered.has(identity)) continue;
      entered.add(identity);
    }
    yield* walk(path, `${relative}/`, options, entered);
  }
}

async function kindOf(entry: Dirent, path: string, { followLinks }: WalkOptions): Promise<WalkItem["kind"]> {
  if (entry.isDirectory()) return "folder";
  if (!entry.isSymbolicLink()) return "file";
  if (!followLinks) return "link";
  return (await stat(path).catch(() => null))?.isDirectory() ? "folder" : "file";
}

async function folderIdentity(path: string): Promise<string | null> {
  const stats = await stat(path, { bigint: true }).catch(() => null);
  return stats && `${stats.dev}:${stats.ino}`;
}
