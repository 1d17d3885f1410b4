import { appendCardNote } from "../../../common/card-note.js";
import { completionReport, isMerged } from "../../../common/completion/outcome.js";
import type { Card, Dependency } from "../../../common/records/board.js";
import { BACKLOG_COLUMN, REVIEW_COLUMN } from "../../../common/records/columns.js";
import type { SessionState } from "../../../common/records/session.js";
import { assertNotTakenOver } from "../../agents/cards/card-hold.js";
import { approveCard } from "../../agents/completion/approve-card.js";
import { newFilesTextForAgent } from "../../agents/completion/sentences.js";
import { sessionPlace, slugOf } from "../../agents/session/card-session.js";
import { stampPrimary } from "../../agents/session/primary-stamp.js";
import { shownState } from "../../agents/session/shown-state.js";
import { startSession } from "../../agents/session/start-session.js";
import { beginAgentRun, endAgentRun } from "../../integrations/time/agent-runs.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { ServerContext } from "../context.js";
import { agentMadeCards, assertAgentMadeCards } from "./agent-cards.js";
import { OK } from "./ok.js";

interface AgentSession {
  slug: string;
  /** The name that the agent's session goes by. */
  session: string;
}

type AgentCard = AgentSession & { cardId: string };

export interface AgentCardStatus {
  id: string;
  title: string;
  column: string;
  session: SessionState | null;
  activity: string | null;
  /** The cards that have to be done first. */
  waitsFor: string[];
}

/** Where the cards stand that a session made, the oldest first. */
export async function agentCardStatus(
  ctx: ServerContext,
  { slug: key, session }: AgentSession,
): Promise<AgentCardStatus[]> {
  const slug = await slugOf(ctx, key);
  const made = await agentMadeCards(slug, session);
  const [board, sessions] = await Promise.all([ctx.getBoardManager(slug), ctx.getSessionManager(slug)]);
  const [cards, columns, dependencies, records] = await Promise.all([
    board.getCards(),
    board.getColumns(),
    board.getDependencies(),
    sessions.list(),
  ]);
  return cards
    .filter(({ id }) => made.has(id))
    .sort((a, b) => Date.parse(a.createdAt) - Date.parse(b.createdAt))
    .map(({ id, title, columnId }) => {
      const record = Object.hasOwn(records, id) ? records[id] : undefined;
      return {
        id,
        title,
        column: columns.find((column) => column.id === columnId)?.title ?? columnId,
        session: record ? shownState(ctx, record) : null,
        activity: record?.latestActivity?.text ?? null,
        waitsFor: dependencies.filter(({ to }) => to === id).map(({ from }) => from),
      };
    });
}

/** Lets a card wait until another one is done. */
export async function agentAddDependency(
  ctx: ServerContext,
  { slug: key, session, cardId, after }: AgentCard & { after: string },
) {
  const slug = await slugOf(ctx, key);
  await assertAgentMadeCards(slug, session, [cardId, after]);
  if (cardId === after) throw new RpcError("BAD_REQUEST", "A card cannot wait for itself");
  const board = await ctx.getBoardManager(slug);
  const dependencies = await board.getDependencies();
  if (dependencies.some(({ from, to }) => from === after && to === cardId)) return OK;
  if (waitingFor(cardId, dependencies).has(after)) {
    throw new RpcError("BAD_REQUEST", `${after} already waits for ${cardId}; that would be a loop`);
  }
  await board.addDependency(after, cardId);
  return OK;
}

/** All cards that wait for one, directly or through others. */
function waitingFor(cardId: string, dependencies: readonly Dependency[]): Set<string> {
  const found = new Set([cardId]);
  // A set goes on to what is added while it is walked through.
  for (const id of found) for (const { from, to } of dependencies) if (from === id) found.add(to);
  return found;
}

export async function agentStartCard(ctx: ServerContext, { slug: key, session, cardId }: AgentCard) {
  const slug = await slugOf(ctx, key);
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
  /** Set where the base has not got the card's work, or there was none. */
  isUnmerged?: true;
  /** What did not go as meant, in the words that people read. */
  note?: string;
}

export async function agentCompleteCard(
  ctx: ServerContext,
  { slug: key, session, cardId }: AgentCard,
): Promise<AgentCompletion> {
  const slug = await slugOf(ctx, key);
  await assertAgentMadeCards(slug, session, [cardId]);
  const card = await (await ctx.getBoardManager(slug)).getCard(cardId);
  if (card?.columnId !== REVIEW_COLUMN) {
    throw new RpcError("BAD_REQUEST", `Card ${cardId} is not in Review`);
  }
  await assertNotTakenOver(ctx, slug, card);
  const result = await approveCard(ctx, slug, cardId);
  if (!result.ok) {
    const isNewFiles = result.blocked === "untrackedFiles";
    const message = isNewFiles ? newFilesTextForAgent(result.files, result.workspace) : result.message;
    throw new RpcError("CONFLICT", message);
  }
  const note = completionReport(result);
  return { ...OK, ...(!isMerged(result) && { isUnmerged: true }), ...(note && { note }) };
}

/** For an agent that works on a card by itself, without a session of the card's own. */
export async function agentRunStart(
  ctx: ServerContext,
  { slug: key, session, cardId, agent }: AgentCard & { agent?: string },
): Promise<{ startedAt: string }> {
  const slug = await slugOf(ctx, key);
  await assertAgentMadeCards(slug, session, [cardId]);
  const card = await cardOf(ctx, slug, cardId);
  const { startedAt } = await beginAgentRun(slug, cardId, new Date(), agent);
  await stampUnlessTaken(ctx, slug, card);
  return { startedAt };
}

/** The agent works on a card of somebody else all the same. */
async function stampUnlessTaken(ctx: ServerContext, slug: string, card: Readonly<Card>): Promise<void> {
  const project = await ctx.registry.get(slug);
  if (!project) return;
  try {
    await stampPrimary(ctx, { ...(await sessionPlace(ctx, slug, project, card.id)), card });
  } catch (error) {
    if (!(error instanceof RpcError && error.cause?.type === "PRIMARY_MISMATCH")) throw error;
  }
}

export async function agentRunEnd(
  ctx: ServerContext,
  input: AgentCard & { description?: string; tagIds?: number[] },
): Promise<{ startedAt: string; endedAt: string | undefined }> {
  const { session, cardId, description, tagIds } = input;
  const slug = await slugOf(ctx, input.slug);
  await assertAgentMadeCards(slug, session, [cardId]);
  const isDescribed = description !== undefined || tagIds !== undefined;
  const draft = isDescribed ? { description: description ?? "", tagIds: tagIds ?? [] } : undefined;
  await ctx.timeAutoLog.followClock();
  const run = await endAgentRun(slug, cardId, new Date(), draft);
  if (!run) {
    throw new RpcError("BAD_REQUEST", `Card ${cardId} has no run to end; call board_run_start first`);
  }
  return { startedAt: run.startedAt, endedAt: run.endedAt };
}

/** Any card of the board can be noted on. */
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
