import { BACKLOG_COLUMN } from "../../../common/records/columns.js";
import { errorMessage, log, logWarning } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { wait } from "../../lib/wait.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { forgetStart, noteStarts } from "../../store/sessions/open-starts.js";
import type { AgentsContext } from "../context.js";
import { startSession } from "./start-session.js";

interface WaitingCard {
  cardId: string;
  title: string;
}

interface NotStarted extends WaitingCard {
  reason: string;
}

/** What becomes of the cards that waited for one alone. */
export interface Advance {
  started: WaitingCard[];
  /** They could not start, and whoever has completed the other card should hear why. */
  refused: NotStarted[];
  /** Somebody has stopped their start, or they are a colleague's. That is news only to an agent that has planned them. */
  left: NotStarted[];
  /** They have their turn, and their agents are still to come. */
  starting: WaitingCard[];
  /** Why nobody knows which cards have waited. */
  failure?: string;
}

interface Known {
  /** Grows while the cards start, one after another. */
  advance: Advance;
  end: Promise<void>;
}

const newAdvance = (): Advance => ({ started: [], refused: [], left: [], starting: [] });
/** Long enough for the page that has caused it to ask. */
const KEPT_MS = 600_000;

const WAITED = { columnId: BACKLOG_COLUMN, kind: "start" } as const;

/** By the card that is done. */
const advances = new Map<string, Known>();

/** Starts the cards that waited for one that has just reached Done. Never fails, and nobody has to wait for it. */
export function autoAdvanceDependents(ctx: AgentsContext, slug: string, doneCardId: string): void {
  const advance = newAdvance();
  const known: Known = { advance, end: startDependents(ctx, slug, doneCardId, advance) };
  advances.set(doneCardId, known);
  setTimeout(() => {
    if (advances.get(doneCardId) === known) advances.delete(doneCardId);
  }, KEPT_MS).unref();
}

/** What the last end of a card has started, as soon as that is known: a start may have to fetch a whole repository. */
export async function startedAfter(doneCardId: string, patienceMs?: number): Promise<Advance> {
  const known = advances.get(doneCardId);
  if (!known) return newAdvance();
  await (patienceMs === undefined ? known.end : Promise.race([known.end, wait(patienceMs, { unref: true })]));
  return known.advance;
}

async function startDependents(
  ctx: AgentsContext,
  slug: string,
  doneCardId: string,
  advance: Advance,
): Promise<void> {
  try {
    const board = await ctx.getBoardManager(slug);
    for (const { from, to: cardId } of await board.getDependencies()) {
      const title = from === doneCardId && (await titleOfWaiting(board, cardId));
      if (title) advance.starting.push({ cardId, title });
    }
    if (advance.starting.length === 0) return;
    const starts = advance.starting.map(({ cardId }) => ({ slug: board.slug, cardId, ...WAITED }));
    // They start one after another, and the server may end meanwhile.
    await noteStarts(starts);
    for (const [at, waiting] of [...advance.starting].entries()) {
      if (await titleOfWaiting(board, waiting.cardId)) await startOne(ctx, slug, waiting, advance);
      advance.starting.shift();
      if (starts[at] && !ctx.isClosing) await forgetStart(starts[at]);
    }
  } catch (error) {
    advance.failure = errorMessage(error);
    logWarning("auto-advance", `failed for ${doneCardId}: ${advance.failure}`);
  }
}

/** Null for a card that has nothing to start for: it is at work already, or waits for others as well. */
async function titleOfWaiting(board: ProjectBoard, cardId: string): Promise<string | null> {
  const card = await board.getCard(cardId);
  const isDue = card?.columnId === BACKLOG_COLUMN && !(await board.hasUnmetDependencies(cardId));
  return isDue ? card.title || cardId : null;
}

async function startOne(
  ctx: AgentsContext,
  slug: string,
  waiting: WaitingCard,
  advance: Advance,
): Promise<void> {
  const { cardId } = waiting;
  try {
    await startSession(ctx, { slug, cardId, isUnattended: true });
    advance.started.push(waiting);
  } catch (error) {
    const reason = errorMessage(error);
    log("auto-advance", `${cardId} not started: ${reason}`);
    (isNobodysBusiness(error) ? advance.left : advance.refused).push({ ...waiting, reason });
  }
}

/** Somebody has stopped the start meanwhile, or the card is a colleague's, who will start it. */
function isNobodysBusiness(error: unknown): boolean {
  const type = error instanceof RpcError ? error.cause?.type : undefined;
  return type === "START_STOPPED" || type === "PRIMARY_MISMATCH";
}
