import { readdir } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { taskIdFromLabel } from "../../../common/worktree-label.js";
import { entryExists, isFolder } from "../../lib/file-there.js";
import { isInside } from "../../lib/paths-inside.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { getDefaultWorktreeDir } from "../../store/paths.js";
import { realPathOf } from "./refs.js";

/** The folder of a label, or the one that was made for the card of that id under an outside task's label. */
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
 * The folder of the card that a worktree was made for, which may hold several; null for a worktree that is no card's.
 * A folder's name alone tells nothing: people call theirs what they like.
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

/** Whether it is the repository's own folder, which its user keeps, and no worktree beside it: those have a file there. */
export function isMainCheckout(folder: string): Promise<boolean> {
  return isFolder(join(folder, ".git"));
}
