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

/** What happened to the cards that could start because another card was completed. */
export interface Advance {
  started: WaitingCard[];
  /** Cards that couldn't start. The user or agent that completed the other card should see why. */
  refused: NotStarted[];
  /**
   * Cards whose start a user has stopped, or that belong to a colleague. Only an agent that planned them needs to know.
   */
  left: NotStarted[];
  /** Cards whose agents haven't started yet. */
  starting: WaitingCard[];
  /** The error that interrupted the starts. Some of the waiting cards may not have been started. */
  failure?: string;
}

interface Known {
  /** Updated while the cards start, one after another. */
  advance: Advance;
  end: Promise<void>;
}

const newAdvance = (): Advance => ({ started: [], refused: [], left: [], starting: [] });
/** How long the result is kept, so that the page that completed the card can ask for it. */
const KEPT_MS = 600_000;

const WAITED = { columnId: BACKLOG_COLUMN, kind: "start" } as const;

/** The results, by the id of the completed card. */
const advances = new Map<string, Known>();

/** Starts the cards that waited for a card that has just reached Done. Returns at once and never throws. */
export function autoAdvanceDependents(ctx: AgentsContext, slug: string, doneCardId: string): void {
  const advance = newAdvance();
  const known: Known = { advance, end: startDependents(ctx, slug, doneCardId, advance) };
  advances.set(doneCardId, known);
  setTimeout(() => {
    if (advances.get(doneCardId) === known) advances.delete(doneCardId);
  }, KEPT_MS).unref();
}

/**
 * Returns what the completion of a card has started. Waits for all starts, at most `patienceMs`, because a start may
 * have to fetch a whole repository.
 */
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
    // Record all starts now, because they run one after another and the server may stop in between.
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

/**
 * Returns the title of a card that should start now. Null if it's already being worked on, or still waits for other
 * cards.
 */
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
    (isExpectedRefusal(error) ? advance.left : advance.refused).push({ ...waiting, reason });
  }
}

/** Checks whether a user has stopped the start meanwhile, or the card belongs to a colleague who will start it. */
function isExpectedRefusal(error: unknown): boolean {
  const type = error instanceof RpcError ? error.cause?.type : undefined;
  return type === "START_STOPPED" || type === "PRIMARY_MISMATCH";
}
