import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { getDefaultWorktreeDir, getRemovedWorktreesDir } from "../../../store/paths.js";
import type { NamedFolder } from "../list-volumes.js";

/** Returns the worktree folders of all cards. Empty if they can't be read. */
export async function worktreeFolders(): Promise<NamedFolder[]> {
  const top = getDefaultWorktreeDir();
  const entries = await readdir(top, { withFileTypes: true }).catch(() => []);
  const folders = entries.filter((entry) => entry.isDirectory());
  return folders
    .map(({ name }) => ({ name, path: join(top, name) }))
    .filter(({ path }) => path !== getRemovedWorktreesDir());
}
