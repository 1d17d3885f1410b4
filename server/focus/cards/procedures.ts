import { join } from "node:path";
import { z } from "zod";
import { MAX_BRANCH_NAME, MAX_WORKTREE_NAME } from "../../../common/field-limits.js";
import { entryExists } from "../../lib/file-there.js";
import { RpcError } from "../../lib/rpc-error.js";
import { projectSlug } from "../../store/projects/project-slug.js";
import type { FocusContext } from "../context.js";
import { asRefusal, edited, focusSession, withFileErrors } from "../guards.js";
import { onSession, procedure } from "../input.js";
import { assertMayChangeCard } from "./deploy-card.js";
import { createFocusWorktree, type FocusWorktree } from "./focus-worktree.js";
import { ensureWorktree, lostWorktree, recordWorktree } from "./own-worktree.js";
import { releaseUnmovedCard } from "./release-card.js";
import { adoptCard, completeTrackedCard, linkCard } from "./track-card.js";

const onProject = onSession.input(z.object({ projectSlug, ownerName: z.string().max(200).optional() }));

/** The procedures for a session's worktree, and for its card on a board. */
export const cardProcedures = {
  boardProjects: procedure.query(({ ctx }) => listBoardProjects(ctx)),
  createWorktree: onSession
    .input(
      z.object({
        name: z.string().min(1).max(MAX_WORKTREE_NAME),
        base: z.string().min(1).max(MAX_BRANCH_NAME),
      }),
    )
    .mutation(({ ctx, input }) => moveToWorktree(ctx, input)),
  /** Returns the session's worktree if it has been removed, otherwise null. Each open page polls this. */
  lostWorktree: onSession.query(async ({ ctx, input }) => {
    const store = await ctx.getFocusStore();
    const session = await store.get(input.sessionId);
    const lost = session && (await lostWorktree(session, () => ctx.registry.list()));
    // Record the branch again, because the session's agent may have renamed it or switched to another one.
    if (session && !lost) await recordWorktree(store, session).catch(() => undefined);
    return lost;
  }),
  bringBackWorktree: onSession.mutation(async ({ ctx, input }) => {
    const session = await focusSession(ctx, input.sessionId);
    await asRefusal(() => ensureWorktree(session));
  }),
  linkCard: onProject
    .input(z.object({ newCardTitle: z.string().min(1) }))
    .mutation(({ ctx, input }) => linkCard(ctx, input)),
  adoptCard: onProject
    .input(z.object({ cardId: z.string() }))
    .mutation(({ ctx, input }) => adoptCard(ctx, input)),
  unlinkCard: onSession.mutation(async ({ ctx, input }) => {
    const session = await (await ctx.getFocusStore()).get(input.sessionId);
    if (session) await assertMayChangeCard(ctx, session, session.cardLink?.projectSlug);
    const unlinked = await edited(ctx, (store) => store.clearCardLink(input.sessionId));
    await releaseUnmovedCard(ctx, session?.cardLink);
    return unlinked;
  }),
  completeTrackedCard: onSession.mutation(({ ctx, input }) => completeTrackedCard(ctx, input)),
};

/** Lists the projects that have a repository, sorted by name. */
async function listBoardProjects({ registry }: FocusContext) {
  const projects = await registry.list();
  const hasRepo = await Promise.all(
    projects.map(({ repoPath }) => repoPath !== "" && entryExists(join(repoPath, ".git"))),
  );
  return projects
    .filter((_, at) => hasRepo[at])
    .map(({ id, name, repoPath }) => ({ id, name, repoPath }))
    .sort((a, b) => a.name.localeCompare(b.name));
}

async function moveToWorktree(
  ctx: FocusContext,
  { sessionId, ...wanted }: { sessionId: string; name: string; base: string },
): Promise<FocusWorktree> {
  const { workingProjectDir } = await endedSession(ctx, sessionId);
  const store = await ctx.getFocusStore();
  const others = (await store.list()).filter(({ id }) => id !== sessionId);
  const worktree = await withFileErrors(() => createFocusWorktree(workingProjectDir, wanted, others));
  return (await ctx.getFocusManager()).inTurn(sessionId, async () => {
    // Check again, because creating the files may have taken minutes, and the session may have been started in its old
    // folder since.
    await endedSession(ctx, sessionId);
    await recordWorktree(store, await store.updateSetup(sessionId, { workingProjectDir: worktree.path }));
    return worktree;
  });
}

async function endedSession(ctx: FocusContext, sessionId: string) {
  const session = await focusSession(ctx, sessionId);
  if ((await ctx.getFocusManager()).isRunning(session))
    throw new RpcError("BAD_REQUEST", "End the session before moving it to a worktree");
  return session;
}
