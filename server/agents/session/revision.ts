import { wait } from "../../lib/wait.js";
import type { AgentsContext } from "../context.js";
import { attachAgent, hasLivingAgent } from "./adopt-session.js";
import type { CardSession } from "./card-session.js";
import { bringReviewFiles } from "./context-files.js";
import { isBackgroundWorkLive } from "./hooks/background-work.js";
import { Refusal } from "./refusal.js";

/** The threads of a client's review whose words an agent gets. There may be none with an id. */
export interface Revision {
  threadIds: readonly string[];
}

const atWork = (whose: "design" | "card") =>
  `This ${whose}'s agent is at work. Wait until it has finished, or pause it.`;

const QUIET_MS = 1_000;
const LOOK_AGAIN_MS = 250;
/** A screen that was scrolled back, or has just been connected, is drawn anew first. */
const LOOKS = 12;

/**
 * The words of clients go to an agent that asks before it acts, and a living one keeps the permissions that it was
 * started with. It has to make way, but not while it has anything to do.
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
  for (let looks = 0; looks < LOOKS; looks += 1) {
    if (terminalManager.needsInput(cardId)) return false;
    if (await terminalManager.isIdle(cardId, QUIET_MS)) return true;
    await wait(LOOK_AGAIN_MS);
  }
  return false;
}

/**
 * Brings the clients' files, and lets the card's old agent go. To be called when nothing can refuse the start any more,
 * and before the words are written down: a server that is killed then would type them into the old agent.
 */
export async function makeWayForRevision(
  ctx: AgentsContext,
  session: CardSession,
  workspace: string,
  { threadIds }: Revision,
): Promise<CardSession> {
  const { cardId, board, sessions } = session;
  await bringReviewFiles(ctx, workspace, threadIds);
  // That can take minutes, in which the user may have given the agent something to do.
  await assertAgentIsFree(ctx, session);
  const card = await board.updateCard(cardId, { dangerouslySkipPermissions: false });
  // First, since upkeep and the agent's last hook would take its end for the end of its work.
  if (await sessions.get(cardId)) await sessions.setState(cardId, "paused");
  await ctx.terminalManager.killSession(cardId);
  return { ...session, card: { ...card, dangerouslySkipPermissions: false } };
}
