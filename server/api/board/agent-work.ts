import { appendCardNote } from "../../../common/card-note.js";
import { completionReport, isMerged } from "../../../common/completion/outcome.js";
import type { Blocked } from "../../../common/completion/results.js";
import type { Card, Dependency } from "../../../common/records/board.js";
import {
  BACKLOG_COLUMN,
  DONE_COLUMN,
  isClosed,
  isInProgress,
  REVIEW_COLUMN,
  TRASH_COLUMN,
} from "../../../common/records/columns.js";
import { assertNotTakenOver } from "../../agents/cards/card-hold.js";
import { approveCard } from "../../agents/completion/approve-card.js";
import { whyUnfinished } from "../../agents/completion/assert-finished.js";
import { newFilesTextForAgent } from "../../agents/completion/sentences.js";
import { startedAfter } from "../../agents/session/auto-advance.js";
import { getSessionContext } from "../../agents/session/card-session.js";
import { stampPrimary } from "../../agents/session/primary-stamp.js";
import { startSession } from "../../agents/session/start-session.js";
import { beginAgentRun, endAgentRun, readAgentRun } from "../../integrations/time/agent-runs.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { ServerContext } from "../context.js";
import { assertAgentMadeCards } from "./agent-cards.js";
import { asSentence } from "./explain-to-agent.js";
import { OK } from "./ok.js";

interface AgentSession {
  slug: string;
  /** The session of the agent that sends the request, not the one that works on `cardId`. */
  session: string;
}

type AgentCard = AgentSession & { cardId: string };

/** Makes a card wait until another one is done. */
export async function agentAddDependency(
  ctx: ServerContext,
  { slug, session, cardId, after }: AgentCard & { after: string },
): Promise<{ ok: true; isDone?: true }> {
  await assertAgentMadeCards(slug, session, [cardId, after]);
  if (cardId === after) throw new RpcError("BAD_REQUEST", "A card cannot wait for itself");
  const board = await ctx.getBoardManager(slug);
  const dependencies = await board.getDependencies();
  const isKnown = dependencies.some(({ from, to }) => from === after && to === cardId);
  if (!isKnown && waitingFor(cardId, dependencies).has(after)) {
    throw new RpcError("BAD_REQUEST", `${after} already waits for ${cardId}; that would be a loop`);
  }
  const blocker = await board.getCard(after);
  // A colleague may have deleted the other card. This one would then wait forever.
  if (!blocker) throw new RpcError("NOT_FOUND", `Card ${after} is not on the board any more.`);
  if (blocker.columnId === TRASH_COLUMN) {
    throw new RpcError("BAD_REQUEST", `Card ${after} is in the trash. Ask the user to restore it first.`);
  }
  if (!isKnown) await board.addDependency(after, cardId);
  // Check this last, because waiting cards are only started at the moment when the other card reaches Done. If that was
  // before the dependency was added, the agent has to start this card itself.
  const isDone = (await board.getCard(after))?.columnId === DONE_COLUMN;
  return isDone ? { ...OK, isDone } : OK;
}

/** Returns the card itself and all cards that wait for it, directly or through others. */
function waitingFor(cardId: string, dependencies: readonly Dependency[]): Set<string> {
  const found = new Set([cardId]);
  // The loop also reaches ids that are added to the set in the meantime.
  for (const id of found) for (const { from, to } of dependencies) if (from === id) found.add(to);
  return found;
}

export async function agentStartCard(ctx: ServerContext, { slug, session, cardId }: AgentCard) {
  await assertAgentMadeCards(slug, session, [cardId]);
  const card = await (await ctx.getBoardManager(slug)).getCard(cardId);
  if (card?.columnId !== BACKLOG_COLUMN) {
    throw new RpcError("BAD_REQUEST", `Card ${cardId} is not in Backlog`);
  }
  await startSession(ctx, { slug, cardId, isUnattended: true });
  return OK;
}

export interface AgentCompletion {
  ok: true;
  /** Whether the card is in Done without its work being on the base, or without having changed anything. */
  isUnmerged?: true;
  /** What the agent should know about the result. */
  note?: string;
}

export async function agentCompleteCard(
  ctx: ServerContext,
  { slug, session, cardId }: AgentCard,
): Promise<AgentCompletion> {
  await assertAgentMadeCards(slug, session, [cardId]);
  const card = await (await ctx.getBoardManager(slug)).getCard(cardId);
  // Check this before the column. Otherwise the agent might be told to wait until this machine's session has finished,
  // which never happens if a colleague has taken over the card.
  if (card && !isClosed(card.columnId)) await assertNotTakenOver(ctx, slug, card);
  if (card?.columnId !== REVIEW_COLUMN) {
    const sentence = `Card ${cardId} is not in Review`;
    const advice = card && (await explainNotInReview(ctx, slug, card));
    throw new RpcError("BAD_REQUEST", advice ? `${sentence}. ${advice}` : sentence);
  }
  const result = await approveCard(ctx, slug, cardId, { isByAgent: true });
  if (!result.ok) throw new RpcError("CONFLICT", whyBlocked(result));
  const note = [completionReport(result), await describeStartedCards(cardId)].filter(Boolean).join(" ");
  return { ...OK, ...(!isMerged(result) && { isUnmerged: true }), ...(note && { note }) };
}

/** Explains why a card that isn't in Review can't be completed yet. Null if there is nothing to add. */
async function explainNotInReview(
  ctx: ServerContext,
  slug: string,
  card: Readonly<Card>,
): Promise<string | null> {
  if (!isClosed(card.columnId) && (await readAgentRun(slug, card.id))?.endedAt) {
    return "Its run has ended. If the work is done, ask the user to move the card to Done; don't start it.";
  }
  // A card in progress may have left Review just now, because a user has started to write to its agent. So explain what
  // the agent is doing.
  if (!isInProgress(card.columnId)) return null;
  return whyUnfinished(ctx, { cardId: card.id, sessions: await ctx.getSessionManager(slug) });
}

/** Explains what blocks the completion. A user would get buttons for this, but an agent must ask the user. */
function whyBlocked(blocked: Blocked): string {
  switch (blocked.blocked) {
    case "untrackedFiles":
      return blocked.isSinceMerge
        ? `${blocked.message} Ask the user whether that belongs to the card.`
        : newFilesTextForAgent(blocked.files, blocked.workspace);
    case "branchMoved":
      return `${blocked.message} Ask the user to complete the card if that is right.`;
    case "requestOpen":
      return `${blocked.message} Complete the card once that is merged, or ask the user.`;
    case "branchDiverged":
    case "baseDiverged":
    case "checkoutDirty":
      return blocked.message;
  }
}

/**
 * How long to wait at most until the cards that depend on this one have started. Clients give up on long requests, and
 * a start may have to fetch a whole repository.
 */
const STARTS_MS = 20_000;

/** Describes what has happened to the cards that waited for this one. */
async function describeStartedCards(doneId: string): Promise<string> {
  const { started, refused, left, starting, failure } = await startedAfter(doneId, STARTS_MS);
  const reasons = [...refused, ...left].map((card) => `${nameOf(card)}: ${asSentence(card.reason)}`);
  return [
    namedAs("Started", started),
    reasons.length > 0 && `Not started: ${reasons.join(" ")}`,
    namedAs("Still starting", starting),
    failure &&
      `The cards that waited for it were not looked up: ${asSentence(failure)} Start them with board_start_card.`,
  ]
    .filter(Boolean)
    .join(" ");
}

interface NamedCard {
  cardId: string;
  title: string;
}

const nameOf = ({ cardId, title }: NamedCard) => `"${title}" (${cardId})`;

function namedAs(what: string, cards: readonly NamedCard[]): string {
  return cards.length > 0 ? `${what}: ${cards.map(nameOf).join(", ")}.` : "";
}

/** Starts the clock of a card that an agent works on itself, without a session for the card. */
export async function agentRunStart(
  ctx: ServerContext,
  { slug, session, cardId, agent }: AgentCard & { agent?: string },
): Promise<{ startedAt: string }> {
  await assertAgentMadeCards(slug, session, [cardId]);
  const card = await cardOf(ctx, slug, cardId);
  const { startedAt } = await beginAgentRun(slug, cardId, new Date(), agent);
  await stampUnlessTaken(ctx, slug, card);
  return { startedAt };
}

/**
 * Makes the user responsible for the card. If a colleague already is, changes nothing, and the agent works on the card
 * anyway.
 */
async function stampUnlessTaken(ctx: ServerContext, slug: string, card: Readonly<Card>): Promise<void> {
  const project = await ctx.registry.get(slug);
  if (!project) return;
  try {
    await stampPrimary(ctx, { ...(await getSessionContext(ctx, slug, project, card.id)), card });
  } catch (error) {
    if (!(error instanceof RpcError && error.cause?.type === "PRIMARY_MISMATCH")) throw error;
  }
}

export async function agentRunEnd(
  ctx: ServerContext,
  input: AgentCard & { description?: string; tagIds?: number[] },
): Promise<{ startedAt: string; endedAt: string | undefined; isDone?: true }> {
  const { slug, session, cardId, description, tagIds } = input;
  await assertAgentMadeCards(slug, session, [cardId]);
  const isDescribed = description !== undefined || tagIds !== undefined;
  const draft = isDescribed ? { description: description ?? "", tagIds: tagIds ?? [] } : undefined;
  await ctx.timeAutoLog.followClock();
  const run = await endAgentRun(slug, cardId, new Date(), draft);
  if (!run) {
    throw new RpcError("BAD_REQUEST", `Card ${cardId} has no run to end; call board_run_start first`);
  }
  const ended = { startedAt: run.startedAt, endedAt: run.endedAt };
  const board = await ctx.getBoardManager(slug);
  if ((await board.getCard(cardId))?.columnId !== DONE_COLUMN) return ended;
  // The card reached Done during the run, so its time still has to be logged.
  ctx.timeAutoLog.cardDone(slug, board, cardId);
  return { ...ended, isDone: true };
}

/** Adds a note to a card. Agents may do this for any card of the board, not only for their own. */
export async function agentAddNote(
  ctx: ServerContext,
  { slug, cardId, text }: { slug: string; cardId: string; text: string },
) {
  await cardOf(ctx, slug, cardId);
  const now = new Date();
  await (await ctx.getBoardManager(slug)).changeNotes(cardId, (notes) => appendCardNote(notes, text, now));
  return OK;
}

async function cardOf(ctx: ServerContext, slug: string, cardId: string): Promise<Readonly<Card>> {
  const card = await (await ctx.getBoardManager(slug)).getCard(cardId);
  if (!card) throw new RpcError("NOT_FOUND", `No card ${cardId} on this board`);
  return card;
}
