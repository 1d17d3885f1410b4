import { isBackgroundWorkLive } from "../../agents/session/hook-events.js";
import { SILENCE_MS, silentSince } from "../../agents/session/hooks/silence.js";
import type { ServerContext } from "../../api/context.js";
import { type FoundSession, findSessions } from "../checkpoint.js";

/*
 * While an agent waits for an answer all night, the clock of its card keeps running, and the hours would be billed. So
 * this file subtracts the time in which an agent did nothing.
 */

export async function followSilence(ctx: ServerContext): Promise<void> {
  const now = Date.now();
  const silent = (await openSessions(ctx)).filter(
    ({ record: { taskId, backgroundWork } }) =>
      ctx.terminalManager.isAlive(taskId) &&
      ctx.terminalManager.quietFor(taskId, SILENCE_MS) &&
      !isBackgroundWorkLive(backgroundWork, now),
  );
  await Promise.all(silent.map(stoodStill(ctx, now - SILENCE_MS)));
}

/**
 * Subtracts the idle time of an agent that kept running without a server. Its hooks recorded when it last did
 * something.
 */
export async function followSilenceBefore(ctx: ServerContext, found: FoundSession): Promise<void> {
  const since = silentSince(found.record);
  if (found.record.latestActivity && since !== null) await stoodStill(ctx, since)(found);
}

const stoodStill =
  (ctx: ServerContext, since: number) =>
  ({ project, record }: FoundSession) =>
    ctx.timeAutoLog.stoodStill(project.slug, record.taskId, since);

/**
 * Returns all sessions that aren't completed, except those of cards that a Focus session tracks. Focus logs its own
 * hours, and all of that time is already subtracted from the card's.
 */
async function openSessions(ctx: ServerContext): Promise<FoundSession[]> {
  const tracked = new Set((await (await ctx.getFocusStore()).list()).map(({ cardLink }) => cardLink?.cardId));
  return findSessions(
    ctx,
    ({ state, taskId }) => state !== "completed" && !tracked.has(taskId),
    () => undefined,
  );
}
