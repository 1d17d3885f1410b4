import { wait } from "../../lib/wait.js";
import type { AgentsContext } from "../context.js";
import { attachAgent, hasLivingAgent } from "./adopt-session.js";
import type { CardSession } from "./card-session.js";
import { bringReviewFiles } from "./context-files.js";
import { isBackgroundWorkLive } from "./hooks/background-work.js";
import { Refusal } from "./refusal.js";

/** The threads of a client's review whose text an agent gets. Empty if none of them has an id. */
export interface Revision {
  threadIds: readonly string[];
}

const atWork = (whose: "design" | "card") =>
  `This ${whose}'s agent is at work. Wait until it has finished, or pause it.`;

const QUIET_MS = 1_000;
const CHECK_AGAIN_MS = 250;
/** Check several times, because a screen that was scrolled back or has just been connected is redrawn first. */
const CHECKS = 12;

/**
 * Throws if a card's agent is busy. Call this before replacing the agent. For example, a client's text needs a new
 * agent that asks before it acts, because a running agent keeps its permissions.
 */
export async function assertAgentIsFree(
  ctx: AgentsContext,
  session: CardSession,
  whose: "design" | "card" = "design",
): Promise<void> {
  if (!(await hasLivingAgent(ctx, session))) return;
  const { cardId, sessions } = session;
  const record = await sessions.get(cardId);
  const isOwedText = record?.awaitingFirstTurn || Boolean(record?.pendingPrompt?.length);
  if (isOwedText || isBackgroundWorkLive(record?.backgroundWork, Date.now()) || !(await isIdle(ctx, session)))
    throw new Refusal(atWork(whose));
}

async function isIdle(ctx: AgentsContext, session: CardSession): Promise<boolean> {
  const { terminalManager } = ctx;
  const { cardId, sessions } = session;
  if (!terminalManager.isAlive(cardId)) {
    await attachAgent(ctx, session, (await sessions.get(cardId))?.workspacePath ?? null);
  }
  await terminalManager.endScrolling(cardId);
  for (let checks = 0; checks < CHECKS; checks += 1) {
    if (terminalManager.needsInput(cardId)) return false;
    if (await terminalManager.isIdle(cardId, QUIET_MS)) return true;
    await wait(CHECK_AGAIN_MS);
  }
  return false;
}

/**
 * Copies the clients' files and ends the card's old agent. Call this when nothing can refuse the start any more, but
 * before recording the texts. Otherwise, if this server was killed in between, the next server would type the texts
 * into the old agent.
 */
export async function endAgentForRevision(
  ctx: AgentsContext,
  session: CardSession,
  workspace: string,
  { threadIds }: Revision,
): Promise<CardSession> {
  const { cardId, board, sessions } = session;
  await bringReviewFiles(ctx, workspace, threadIds);
  // Check again, because copying can take minutes, and the user may have given the agent something to do meanwhile.
  await assertAgentIsFree(ctx, session);
  const card = await board.updateCard(cardId, { dangerouslySkipPermissions: false });
  // Record the pause before ending the agent. Otherwise the server's regular maintenance and the agent's last hook
  // would think that its work is finished.
  if (await sessions.get(cardId)) await sessions.setState(cardId, "paused");
  await ctx.terminalManager.killSession(cardId);
  return { ...session, card: { ...card, dangerouslySkipPermissions: false } };
}
