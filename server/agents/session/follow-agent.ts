import { logFailure } from "../../lib/log.js";
import { moveWithSession } from "../cards/move-with-session.js";
import type { AgentsContext } from "../context.js";
import { reportSessionUsage } from "../usage/report-session-usage.js";
import { cardAtRest } from "./card-at-rest.js";
import { whenCardUnlocked } from "./card-lock.js";
import type { SessionContext } from "./card-session.js";
import { startHeartbeat, syncBrainAtEnd } from "./project-cloud.js";
import { stopSessionIdWatcher } from "./prompt-delivery.js";
import { reportColumnChange } from "./report-column-change.js";

/** How an agent was started. This determines what happens when it ends. */
export type AgentOrigin = "start" | "start-all" | "resume";

const END_SYNCS = {
  start: { moment: "post-session", failure: "Push failed" },
  "start-all": null,
  resume: { moment: "post-resume", failure: "post-resume sync failed" },
};

/**
 * Follows an agent that now runs in a terminal of this process. Keeps the team's memory in its workspace in sync, if it
 * has one. Updates the session and the card when the agent ends by itself.
 */
export function followAgent(
  ctx: AgentsContext,
  context: SessionContext,
  workspace: string | null,
  origin: AgentOrigin,
): void {
  const { slug, cardId, sessions, board } = context;
  ctx.ticketSync.agentCame(slug, board, cardId);
  if (workspace) startHeartbeat(ctx, context, workspace);
  ctx.terminalManager.onExit(cardId, ({ exitCode }) => {
    stopSessionIdWatcher(cardId);
    reportSessionUsage(sessions, board, cardId).catch(() => undefined);
    whenCardUnlocked(cardId, () => noteEnd(ctx, context, exitCode, origin)).catch((error: unknown) => {
      logFailure("session", `${cardId}: the end of its agent could not be recorded`, error);
    });
    const sync = END_SYNCS[origin];
    // After "start-all", nothing is synced at the end, and the heartbeat stops by itself.
    if (!sync) return;
    ctx.brain.stopBrainSyncHeartbeat(cardId);
    if (workspace) void syncBrainAtEnd(ctx, context, workspace, sync);
  });
}

async function noteEnd(
  ctx: AgentsContext,
  { slug, cardId, board, sessions }: SessionContext,
  exitCode: number,
  origin: AgentOrigin,
): Promise<void> {
  // Don't record the agent's end while the server is closing. If the whole computer shuts down, the agents end, too,
  // and the next server continues them.
  if (ctx.isClosing) return;
  // Do nothing if the agent was ended on purpose, because that is already recorded, or if a new agent is running.
  const isOver = !ctx.terminalManager.isAlive(cardId);
  const session = await sessions.get(cardId);
  if (!isOver || session?.state !== "running") return;
  if (exitCode !== 0) return sessions.setState(cardId, "failed", { exitCode });
  const card = await board.getCard(cardId);
  const { state, columnId } = card ? cardAtRest(card, session) : { state: "review" as const };
  await sessions.setState(cardId, state, { exitCode });
  if (!card || !columnId) return;
  await moveWithSession(board, cardId, columnId);
  if (origin === "start") void reportColumnChange(ctx, slug, card, columnId);
}
