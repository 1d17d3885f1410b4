import type { SessionRecord } from "../../../common/records/session.js";
import { inBackground } from "../../lib/in-background.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import type { SessionManager } from "../../store/sessions/session-manager.js";
import type { AgentsContext } from "../context.js";
import { reportSessionUsage } from "../usage/report-session-usage.js";
import { stopCardStarts, whileStopping } from "./card-lock.js";
import { endAgent } from "./end-agent.js";

/** Ends a card's agent, or stops its start. The conversation can be resumed. */
export async function stopSession(ctx: AgentsContext, { slug, taskId }: { slug: string; taskId: string }) {
  const isAtWork = stopCardStarts(taskId);
  const isPaused = await pauseAgent(ctx, slug, taskId);
  // Only throw if there was no start to stop, because a card has no session yet while its worktree is being created.
  if (!isPaused && !isAtWork) throw new Error(`Session not found: ${taskId}`);
  void followPause(ctx, slug, taskId);
  return { ok: true } as const;
}

/**
 * Ends a card's agent and keeps its session, so that the card can be continued. `move` moves the card to the backlog or
 * the trash. If that fails, the agent keeps working. False if the card has no session.
 */
export function pauseAgent(
  ctx: AgentsContext,
  slug: string,
  cardId: string,
  move: () => Promise<unknown> = async () => undefined,
): Promise<boolean> {
  return whileStopping(cardId, async () => {
    const sessions = await ctx.getSessionManager(slug);
    const before = await notePause(sessions, cardId).catch(() => null);
    try {
      await move();
    } catch (error) {
      if (before) await sessions.setState(cardId, before.state, { exitCode: before.exitCode });
      throw error;
    }
    const hadAgent = ctx.terminalManager.isAlive(cardId);
    await endAgent(ctx, slug, cardId);
    const record = await notePause(sessions, cardId);
    if (hadAgent) {
      const board = await ctx.getBoardManager(slug);
      inBackground("session", `usage of ${cardId}`, reportSessionUsage(sessions, board, cardId));
    }
    return record !== null;
  });
}

/**
 * Records that the session is paused, and returns the record as it was before. Call this before the agent ends.
 * Otherwise the server's regular maintenance and the agent's last hook would think that its work is finished. Call it
 * again afterwards, because a start may have changed the record meanwhile.
 */
async function notePause(sessions: SessionManager, cardId: string): Promise<Readonly<SessionRecord> | null> {
  const record = await sessions.get(cardId);
  const isOpen = record && record.state !== "paused" && record.state !== "completed";
  // The exit code prevents the agent's last hook from setting the state back to "running".
  if (isOpen) await sessions.setState(cardId, "paused", { exitCode: 0 });
  return record;
}

async function followPause(ctx: AgentsContext, slug: string, taskId: string): Promise<void> {
  try {
    ctx.ticketSync.sessionPaused(slug, await ctx.getBoardManager(slug), taskId);
  } catch (error) {
    logWarning("marrowby-sync", `pause of ${taskId}: ${errorMessage(error)}`);
  }
}
