import { taskIdFromLabel } from "../../../common/worktree-label.js";
import type { AgentsContext } from "../../agents/context.js";
import { looseWorkOf } from "../../agents/git/loose-work.js";
import { nestedReposWithWork } from "../../agents/git/nested-repos.js";
import { findWorktree, listWorktrees } from "../../agents/git/refs.js";
import { gitRun, withRepoLock } from "../../agents/git/run-git.js";
import { clearSyncedFiles, filesOfSync } from "../../agents/memory/clear-synced-files.js";
import { withCard } from "../../agents/session/card-queue.js";
import { entryExists } from "../../lib/file-there.js";
import { errorMessage } from "../../lib/log.js";
import { changedFiles, isSkerrowNoise, worktreeDetail } from "./worktree-report.js";

type Removal = { ok: boolean; message: string };

/** Removes a worktree that holds nothing of anybody's. */
export async function removeWorktree(ctx: AgentsContext, { path }: { path: string }): Promise<Removal> {
  const { exists: targetExists, cardId } = await worktreeDetail({ path });
  const repo = await repositoryOf(ctx, path);
  if (!targetExists) return forget(repo, path);
  if (!repo) return { ok: false, message: "Refused: no registered project has a worktree there." };
  const remove = () => withRepoLock(repo, () => removeFrom(repo, path));
  if (!cardId) return remove();
  // A start that is under way has its worktree before its agent.
  return withCard(cardId, async () => {
    if (!ctx.terminalManager.isAlive(cardId)) return remove();
    return { ok: false, message: "Refused: an agent is at work there. End its session first." };
  });
}

async function removeFrom(repo: string, path: string): Promise<Removal> {
  const refusal = await refusalOf(path);
  if (refusal.message) return { ok: false, message: refusal.message };
  await clearSyncedFiles(path, taskIdFromLabel(path));
  const args = ["worktree", "remove", "--force", "--end-of-options", path];
  const { stdout, stderr } = await gitRun(repo, args);
  if (await entryExists(path)) {
    const said = `${stdout}${stderr}`.trim();
    return { ok: false, message: `git would not remove it${said ? `: ${said}` : "."}` };
  }
  const message = refusal.isClean
    ? "Removed. The tree was clean."
    : "Removed. The only changes were Skerrow bookkeeping, so nothing of yours was in it.";
  return { ok: true, message };
}

async function repositoryOf({ registry }: AgentsContext, path: string): Promise<string | null> {
  for (const { repoPath } of await registry.list()) {
    if (repoPath && (await findWorktree(await listWorktrees(repoPath).catch(() => []), path)))
      return repoPath;
  }
  return null;
}

/** Only this entry: other folders may be on a disk that is away, and git's own clean-up would drop them as well. */
async function forget(repo: string | null, path: string): Promise<Removal> {
  if (!repo) return { ok: true, message: "Nothing at that path." };
  const { stdout, stderr } = await gitRun(repo, ["worktree", "remove", "--force", "--end-of-options", path]);
  return { ok: true, message: `Nothing at that path. Pruned the stale entry. ${stdout}${stderr}`.trim() };
}

async function refusalOf(path: string): Promise<{ message?: string; isClean: boolean }> {
  try {
    const changed = await changedFiles(path, await filesOfSync(path));
    const work = changed.filter((file) => !isSkerrowNoise(file));
    const isClean = changed.length === 0;
    if (work.length > 0) return { message: refusalFor(work.map(({ file }) => file)), isClean };
    const nested = await nestedReposWithWork(path);
    if (nested.length > 0)
      return { message: `Refused: work of ${nested.join(", ")} is only there.`, isClean };
    const loose = await looseWorkOf(path);
    return loose ? { message: `Refused: it ${loose}.`, isClean } : { isClean };
  } catch (error) {
    return { message: `Refused: git can't say what is in it. ${errorMessage(error)}`, isClean: false };
  }
}

function refusalFor(files: readonly string[]): string {
  const shown = files.slice(0, 3).join(", ") + (files.length > 3 ? ", …" : "");
  const are = files.length === 1 ? "file is" : "files are";
  return `Refused: ${files.length} uncommitted ${are} real work (${shown}). Removing this would destroy changes that exist in no commit. Commit them to a branch first, then remove it.`;
}
