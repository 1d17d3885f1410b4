import { readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import type { SessionMap } from "../../../../common/records/session.js";
import { taskIdFromLabel } from "../../../../common/worktree-label.js";
import { getDataDir, getDefaultWorktreeDir, getRemovedWorktreesDir } from "../../../store/paths.js";

/** A worktree that nobody seems to need any more. */
export interface Stray {
  /** The folder's name. */
  name: string;
  cardId: string;
  /**
   * "orphan": the worktree has no session. "completed": its card was completed, and the folder hasn't changed for a
   * week.
   */
  kind: "orphan" | "completed";
}

const COMPLETED_KEEP_MS = 7 * 24 * 60 * 60_000;

/**
 * Returns the worktrees that nobody seems to need any more. Only checks the folders directly inside the worktrees
 * folder. Worktrees further down belong to cards with several repositories, and aren't found. Worktrees without a
 * session are left out if another data directory uses the same folder, because they may belong to its cards.
 */
export async function findStrays(sessions: Readonly<SessionMap>, now = Date.now()): Promise<Stray[]> {
  const root = getDefaultWorktreeDir();
  const entries = await readdir(root, { withFileTypes: true }).catch(() => []);
  const strays: Stray[] = [];
  for (const { name } of entries.filter((entry) => entry.isDirectory())) {
    if (join(root, name) === getRemovedWorktreesDir()) continue;
    const cardId = taskIdFromLabel(name);
    const session = Object.hasOwn(sessions, cardId) ? sessions[cardId] : undefined;
    if (!session && !isSharedFolder(root)) strays.push({ name, cardId, kind: "orphan" });
    if (session?.state !== "completed") continue;
    const changedAt = await stat(join(root, name)).catch(() => null);
    if (changedAt && now - changedAt.mtimeMs >= COMPLETED_KEEP_MS) {
      strays.push({ name, cardId, kind: "completed" });
    }
  }
  return strays;
}

/**
 * Whether the folder also has worktrees of another data directory. That is the case if only the data directory was
 * changed, and not the worktrees folder.
 */
export function isSharedFolder(root: string): boolean {
  const usual = join(homedir(), ".plenara");
  return root === join(usual, "worktrees") && getDataDir() !== usual;
}
