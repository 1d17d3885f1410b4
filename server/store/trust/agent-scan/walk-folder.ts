import type { Dirent } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";

export interface WalkItem {
  path: string;
  /** The path relative to the folder where the walk began. */
  relative: string;
  name: string;
  /** A link that the walk follows has the kind of its target. */
  kind: "folder" | "file" | "link";
}

export interface WalkOptions {
  /** Whether to also enter links to folders. Each folder is entered only once, so that a circle of links ends. */
  followLinks?: boolean;
  /** Decides whether to enter a folder that was just returned. */
  enters?: (item: WalkItem) => boolean;
  /** Called for each folder that can't be listed, including the first one. */
  onUnlisted?: (path: string, error: unknown) => void;
}

/**
 * Yields everything below a folder, sorted by name, with each folder right before its content. The caller must stop
 * when it has enough, because an unknown folder can have any size.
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
