import { readdir } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { taskIdFromLabel } from "../../../common/worktree-label.js";
import { entryExists, isFolder } from "../../lib/file-there.js";
import { isInside } from "../../lib/paths-inside.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { getDefaultWorktreeDir } from "../../store/paths.js";
import { realPathOf } from "./refs.js";

/**
 * Finds a worktree's folder by its label or by its card's id. The label may start with an external task, as in
 * "gh-42-a1b2c". Null if there is none.
 */
export async function resolveWorktreePath(worktreesDir: string, label: string): Promise<string | null> {
  const path = join(worktreesDir, assertPlainName(label, "worktree"));
  if (await entryExists(path)) return path;
  const labels = await readdir(worktreesDir).catch(() => []);
  const found = labels.sort().find((other) => taskIdFromLabel(other) === label);
  return found === undefined ? null : join(worktreesDir, found);
}

/** Where a card's worktree is, or would be. */
export async function cardWorktreeDir(
  cardId: string,
  worktreesDir = getDefaultWorktreeDir(),
): Promise<string> {
  return (await resolveWorktreePath(worktreesDir, cardId)) ?? join(worktreesDir, cardId);
}

/**
 * Returns the folder of the card that a worktree belongs to, which may contain several worktrees. Null if the worktree
 * isn't in the folder of all cards. Only the location counts, because users choose the names of their own worktrees.
 */
export async function cardFolderOf(
  worktree: string,
  worktreesDir = getDefaultWorktreeDir(),
): Promise<string | null> {
  const [root, path] = await Promise.all([realPathOf(worktreesDir), realPathOf(worktree)]);
  const [label] = isInside(path, root) ? relative(root, path).split(sep) : [];
  return label ? join(worktreesDir, label) : null;
}

export function worktreeExists(folder: string): Promise<boolean> {
  return entryExists(join(folder, ".git"));
}

/**
 * Whether a folder is the repository's main checkout, which belongs to the user. In a linked worktree, `.git` is a file
 * instead of a folder.
 */
export function isMainCheckout(folder: string): Promise<boolean> {
  return isFolder(join(folder, ".git"));
}
