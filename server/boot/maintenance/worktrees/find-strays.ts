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
  /** An orphan has no session; a completed one has been left alone for a week. */
  kind: "orphan" | "completed";
}

const COMPLETED_KEEP_MS = 7 * 24 * 60 * 60_000;

/**
 * Looks only at the folders directly in the worktree folder, which costs next to nothing while each has a session.
 * Deeper ones belong to cards with several repositories.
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

/** A data directory of its own does not come with a worktree folder: the usual one also serves the usual directory. */
export function isSharedFolder(root: string): boolean {
  const usual = join(homedir(), ".plenara");
  return root === join(usual, "worktrees") && getDataDir() !== usual;
}
