import { readdir } from "node:fs/promises";
import { conflictsDir } from "../memory/clear-synced-files.js";
import { isConflictName } from "../memory/conflict-name.js";
import { isSyncedBrainPath } from "../memory/synced-paths.js";

/**
 * All results of a card that were moved out of its worktrees, with those of this completion. One that was cut off told nobody
 * what it had moved.
 */
export async function allKeptOf(cardId: string, kept: readonly string[] = []): Promise<string[]> {
  const entries = await readdir(conflictsDir(cardId), { withFileTypes: true }).catch(() => []);
  const earlier = entries
    .filter(({ name }) => !isOfSync(name))
    .map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name))
    .filter((name) => !kept.some((path) => path === name || (name.endsWith("/") && path.startsWith(name))));
  return [...kept, ...earlier.sort()];
}

/** The memory sync lays texts there, by their whole path in one name, which may have a number. */
function isOfSync(name: string): boolean {
  const path = name.replaceAll("__", "/");
  return (
    isConflictName(name) ||
    [path, path.replace(/\.\d+(?=\.\w+$)/, "")].some((one) => isSyncedBrainPath(one, []))
  );
}
