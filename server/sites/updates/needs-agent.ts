import { isTurnOpen } from "../../../common/open-turn.js";
import type { AgentsContext } from "../../agents/context.js";
import { noteTypedTexts } from "../../agents/memory/typed-lines.js";
import { messageAgent } from "../../agents/session/owed-prompt.js";
import { hasUnsentText } from "../../agents/session/prompt-delivery.js";
import { RpcError } from "../../lib/rpc-error.js";

interface AgentInstruction {
  /** The instruction for the agent. Unlike `request`, it may use git's terms. */
  text: string;
  /** The instruction as the user sees it. It completes the sentence "The card's agent has been asked to …". */
  request: string;
  /** Whether the agent has already started to follow the instruction. */
  isStarted?: boolean;
}

/** Nothing was published, because the card's agent first has to fix something in its pages. */
export class NeedsAgent extends RpcError {
  constructor(
    readonly reason: string,
    readonly order: AgentInstruction,
    wayOn = "",
  ) {
    super("PRECONDITION_FAILED", `${reason} Nothing was published.${wayOn && ` ${wayOn}`}`);
  }
}

/**
 * The last instruction for each card's agent. If the user publishes again while the agent is working on it, the agent
 * doesn't get it twice.
 */
const lastInstructions = new Map<string, string>();

/** Sends the instruction to the card's agent if possible. Returns the error with what the user can do next. */
export async function askAgent(
  ctx: Pick<AgentsContext, "terminalManager" | "getSessionManager">,
  { slug, cardId }: { slug: string; cardId: string },
  { reason, order }: NeedsAgent,
): Promise<NeedsAgent> {
  const refusal = (wayOn: string) => new NeedsAgent(reason, order, wayOn);
  const { terminalManager } = ctx;
  const isAlive = terminalManager.isAlive(cardId);
  if (isAlive && (await hasUnsentText(terminalManager, cardId)))
    return refusal("Send or clear the text in the agent's input, then publish again.");
  const sessions = await ctx.getSessionManager(slug);
  const session = await sessions.get(cardId);
  const knowsIt = order.isStarted === true || lastInstructions.get(cardId) === order.text;
  const isAtIt = isAlive && knowsIt && session !== null && isTurnOpen(session);
  if (!isAtIt) await noteTypedTexts([order.text]);
  const isTold = isAtIt || (await messageAgent(ctx, { cardId, sessions }, order.text));
  if (isTold) lastInstructions.set(cardId, order.text);
  return isTold
    ? refusal(`The card's agent has been asked to ${order.request}; publish again once it has.`)
    : refusal("Resume the card's chat, then publish again.");
}
