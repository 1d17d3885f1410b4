import { isTurnOpen } from "../../../common/open-turn.js";
import type { AgentsContext } from "../../agents/context.js";
import { noteTypedTexts } from "../../agents/memory/typed-lines.js";
import { tellAgent } from "../../agents/session/owed-prompt.js";
import { hasUnsentText } from "../../agents/session/prompt-delivery.js";
import { RpcError } from "../../lib/rpc-error.js";

interface Order {
  /** What the agent is told, who knows git. */
  text: string;
  /** The same for the person: "The card's agent has been asked to …". */
  wish: string;
  /** The agent has begun with it. */
  isBegun?: boolean;
}

/** Nothing was published, because of something in a card's pages that its agent has to put right. */
export class NeedsAgent extends RpcError {
  constructor(
    readonly reason: string,
    readonly order: Order,
    wayOn = "",
  ) {
    super("PRECONDITION_FAILED", `${reason} Nothing was published.${wayOn && ` ${wayOn}`}`);
  }
}

/** What each card's agent was told last. Whoever is impatient presses again, and it would do the same twice. */
const told = new Map<string, string>();

/** Gives the card's agent its order, and the refusal with the person's way on. */
export async function askAgent(
  ctx: Pick<AgentsContext, "terminalManager" | "getSessionManager">,
  { slug, cardId }: { slug: string; cardId: string },
  { reason, order }: NeedsAgent,
): Promise<NeedsAgent> {
  const refusal = (wayOn: string) => new NeedsAgent(reason, order, wayOn);
  const { terminalManager } = ctx;
  const isAlive = terminalManager.isAlive(cardId);
  if (isAlive && (await hasUnsentText(terminalManager, cardId)))
    return refusal("Send or clear what stands in the agent's input, then publish again.");
  const sessions = await ctx.getSessionManager(slug);
  const session = await sessions.get(cardId);
  const knowsIt = order.isBegun === true || told.get(cardId) === order.text;
  const isAtIt = isAlive && knowsIt && session !== null && isTurnOpen(session);
  if (!isAtIt) await noteTypedTexts([order.text]);
  const isTold = isAtIt || (await tellAgent(ctx, { cardId, sessions }, order.text));
  if (isTold) told.set(cardId, order.text);
  return isTold
    ? refusal(`The card's agent has been asked to ${order.wish}; publish again once it has.`)
    : refusal("Resume the card's chat, then publish again.");
}
