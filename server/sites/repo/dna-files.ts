import { lstat, readdir } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { entryExists } from "../../lib/file-there.js";

const DNA_FILE = "design-dna.yml";
const SKIPPED = new Set(["node_modules", ".git", ".claude", ".skerrow"]);

/** Returns all `design-dna.yml` files below a folder. They say what a design is made of. */
export async function findDesignDnaFiles(root: string, depth = 6): Promise<string[]> {
  const entries = await readdir(root, { withFileTypes: true }).catch(() => []);
  const found = entries
    .filter((entry) => entry.isFile() && entry.name === DNA_FILE)
    .map(() => join(root, DNA_FILE));
  if (depth === 0) return found;
  const folders = entries.filter((entry) => entry.isDirectory() && !SKIPPED.has(entry.name));
  for (const { name } of folders) found.push(...(await findDesignDnaFiles(join(root, name), depth - 1)));
  return found;
}

/**
 * Returns the `design-dna.yml` of one design; null if there is none. Agents write it into the design's folder, next to
 * it, or into a subfolder.
 */
export async function findDesignDnaFile(folder: string): Promise<string | null> {
  for (const current of [folder, dirname(folder)]) {
    if (await isFile(join(current, DNA_FILE))) return join(current, DNA_FILE);
  }
  return (await findDesignDnaFiles(folder, 4))[0] ?? null;
}

/** A symlink doesn't count, because it may lead to anything on this machine. */
async function isFile(path: string): Promise<boolean> {
  return (await lstat(path).catch(() => null))?.isFile() === true;
}

/** Whether a folder, or one of the two folders around it, belongs to a design. */
export async function hasDesignDnaFiles(folder: string): Promise<boolean> {
  if (!folder.trim()) return false;
  let current = resolve(folder);
  for (let level = 0; level < 3; level += 1) {
    for (const name of [DNA_FILE, "dna.json"]) if (await entryExists(join(current, name))) return true;
    if (dirname(current) === current) return false;
    current = dirname(current);
  }
  return false;
}
