import { BACKLOG_COLUMN } from "../../../common/records/columns.js";
import { errorMessage, log, logWarning } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { AgentsContext } from "../context.js";
import { startSession } from "./start-session.js";

interface WaitingCard {
  cardId: string;
  title: string;
}

/** What became of the cards that waited for one alone. */
export interface Advance {
  started: WaitingCard[];
  /** They could not start, and whoever has completed the other card should hear why. */
  refused: (WaitingCard & { reason: string })[];
}

const NONE: Advance = { started: [], refused: [] };
/** Long enough for the page that has caused it to ask. */
const KEPT_MS = 600_000;

/** By the card that is done. */
const advances = new Map<string, Promise<Advance>>();

/** Starts the cards that waited for one that has just reached Done. Never fails, and nobody has to wait for it. */
export function autoAdvanceDependents(ctx: AgentsContext, slug: string, doneCardId: string): void {
  const advance = startDependents(ctx, slug, doneCardId);
  advances.set(doneCardId, advance);
  setTimeout(() => {
    if (advances.get(doneCardId) === advance) advances.delete(doneCardId);
  }, KEPT_MS).unref();
}

/** What the last end of a card has started, as soon as that is known. */
export async function startedAfter(doneCardId: string): Promise<Advance> {
  return (await advances.get(doneCardId)) ?? NONE;
}

async function startDependents(ctx: AgentsContext, slug: string, doneCardId: string): Promise<Advance> {
  const advance: Advance = { started: [], refused: [] };
  try {
    const board = await ctx.getBoardManager(slug);
    for (const { from, to: cardId } of await board.getDependencies()) {
      if (from !== doneCardId) continue;
      const card = await board.getCard(cardId);
      if (card?.columnId !== BACKLOG_COLUMN || (await board.hasUnmetDependencies(cardId))) continue;
      const waiting = { cardId, title: card.title || cardId };
      try {
        await startSession(ctx, { slug, cardId, isUnattended: true });
        advance.started.push(waiting);
      } catch (error) {
        log("auto-advance", `${cardId} not started: ${errorMessage(error)}`);
        if (!isNobodysBusiness(error)) advance.refused.push({ ...waiting, reason: errorMessage(error) });
      }
    }
  } catch (error) {
    logWarning("auto-advance", `failed for ${doneCardId}: ${errorMessage(error)}`);
  }
  return advance;
}

/** Somebody has stopped the start meanwhile, or the card is a colleague's, who will start it. */
function isNobodysBusiness(error: unknown): boolean {
  const type = error instanceof RpcError ? error.cause?.type : undefined;
  return type === "START_STOPPED" || type === "PRIMARY_MISMATCH";
}
