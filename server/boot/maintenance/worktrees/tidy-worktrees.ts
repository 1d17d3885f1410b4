import { join } from "node:path";
import { TRASH_COLUMN } from "../../../../common/records/columns.js";
import type { SessionMap } from "../../../../common/records/session.js";
import { isTrashedForGood } from "../../../../common/trashed-for-good.js";
import { branchForWorktree } from "../../../../common/worktree-label.js";
import { realPathOf } from "../../../agents/git/refs.js";
import { isCardLocked, withCardLock } from "../../../agents/session/card-lock.js";
import { deleteSpareBranch } from "../../../agents/worktrees/loose-work.js";
import { findHold, removeCompletedWorktree } from "../../../agents/worktrees/remove-worktree.js";
import type { ServerContext } from "../../../api/context.js";
import { log, logWarning } from "../../../lib/log.js";
import { getDefaultWorktreeDir } from "../../../store/paths.js";
import type { ProjectWithSlug } from "../../../store/projects/project-registry.js";
import { findRepository, resolveGitEntry } from "../../../store/trust/git-scan/git-folders.js";
import { listAllProjects } from "../own-board.js";
import type { Pass } from "../pass.js";
import { findStrays, type Stray } from "./find-strays.js";
import { collectLiveCardIds } from "./live-cards.js";

const RETRY_MS = 30 * 60_000;

/** When to try again to remove a worktree that had to stay, by its path. */
const retryAt = new Map<string, number>();

/** Removes worktrees without a card, and old ones of completed cards, unless they contain work. */
export async function tidyWorktrees({ ctx, signal, aside }: Pass): Promise<void> {
  const projects = await listAllProjects(ctx);
  if (!projects) return;
  const strays = (await findStrays(await sessionsOfAll(ctx, projects))).filter(
    ({ name }) => (retryAt.get(pathOf(name)) ?? 0) <= Date.now(),
  );
  if (strays.length === 0) return;
  const repositories = new Map<string, ProjectWithSlug[]>();
  for (const project of projects.filter(({ repoPath }) => repoPath)) {
    const { folders } = await findRepository(await realPathOf(project.repoPath));
    if (!folders) continue;
    repositories.set(folders.commonDir, [...(repositories.get(folders.commonDir) ?? []), project]);
  }
  for (const stray of strays) {
    const repository = (await resolveGitEntry(pathOf(stray.name)))?.commonDir ?? "";
    const owners = repositories.get(repository);
    if (owners) aside(stray.name, () => tidy(ctx, owners, stray, signal));
  }
}

const pathOf = (name: string) => join(getDefaultWorktreeDir(), name);

async function sessionsOfAll(
  ctx: ServerContext,
  projects: readonly ProjectWithSlug[],
): Promise<Readonly<SessionMap>> {
  const maps = await Promise.all(
    // If a project's sessions can't be read, its worktrees seem to have none. They stay anyway, because the check
    // before the removal then fails too.
    projects.map(async ({ slug }) => (await ctx.getSessionManager(slug)).list().catch(() => ({}))),
  );
  return Object.assign({}, ...maps);
}

/**
 * Removes a worktree, after checking again that nobody needs it. `owners` are the projects in the worktree's
 * repository. A card of any of them keeps the worktree.
 */
async function tidy(
  ctx: ServerContext,
  owners: readonly ProjectWithSlug[],
  stray: Stray,
  signal: AbortSignal,
): Promise<void> {
  const { cardId, kind, name } = stray;
  if (isCardLocked(cardId)) return;
  if (kind === "orphan" && (await isOnBoard(ctx, owners, cardId))) return;
  await withCardLock(cardId, async () => {
    const path = pathOf(name);
    const isFirstTry = !retryAt.has(path);
    retryAt.set(path, Date.now() + RETRY_MS);
    const isStray = kind === "orphan" ? isOrphaned : isStillCompleted;
    if ((await isStray(ctx, owners, cardId)) && !signal.aborted) await remove(owners, stray, isFirstTry);
  });
}

/** Quickly checks whether a worktree without a session still belongs to a card, for example to one in the trash. */
async function isOnBoard(
  ctx: ServerContext,
  owners: readonly ProjectWithSlug[],
  cardId: string,
): Promise<boolean> {
  for (const { slug, cloudSynced } of owners) {
    const card = await (await ctx.getBoardManager(slug)).getCard(cardId);
    // On a shared board, a card no longer needs its worktree after a day in the trash. On a local board, it keeps the
    // worktree until the trash is emptied.
    const isLeft = cloudSynced && card?.columnId === TRASH_COLUMN && isTrashedForGood(card, Date.now());
    if (card && !isLeft) return true;
  }
  return false;
}

async function isOrphaned(
  ctx: ServerContext,
  owners: readonly ProjectWithSlug[],
  cardId: string,
): Promise<boolean> {
  const live = await Promise.all(owners.map(({ slug }) => collectLiveCardIds(ctx, slug)));
  return live.every((ids) => ids !== null && !ids.has(cardId));
}

async function isStillCompleted(
  ctx: ServerContext,
  owners: readonly ProjectWithSlug[],
  cardId: string,
): Promise<boolean> {
  const sessions = await Promise.all(
    owners.map(async ({ slug }) => (await ctx.getSessionManager(slug)).get(cardId)),
  );
  return sessions.some((session) => session?.state === "completed");
}

async function remove(
  [project]: readonly ProjectWithSlug[],
  { name, cardId, kind }: Stray,
  isFirstTry: boolean,
): Promise<void> {
  if (!project) return;
  const { id, repoPath } = project;
  const path = pathOf(name);
  const outcome = await removeCompletedWorktree(repoPath, name);
  if (outcome === "removed") {
    retryAt.delete(path);
    if (kind === "orphan") await deleteSpareBranch(repoPath, branchForWorktree(name));
    const done = kind === "orphan" ? "cleaned orphan" : "reclaimed completed";
    log("maintenance", `${done} worktree ${name} from project ${id}`);
  } else if (outcome === "dirty" && isFirstTry) {
    const hold = await findHold({ repo: repoPath, path, cardId }).catch(() => null);
    // Only warn about worktrees that contain work. All others stay on purpose.
    if (hold?.why !== "work") return;
    logWarning("maintenance", `${kind} worktree ${name} ${hold.reason} — left in place, not retried for 30m`);
  }
}
