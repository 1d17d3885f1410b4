import type { UnmergedWork } from "../../../common/completion/results.js";
import type { Card } from "../../../common/records/board.js";
import { BACKLOG_COLUMN, DONE_COLUMN } from "../../../common/records/columns.js";
import type { FocusCardLink, FocusSession } from "../../../common/records/focus-session.js";
import { changeColumn } from "../../agents/cards/change-column.js";
import { createCard } from "../../agents/cards/create-card.js";
import { withCardLock } from "../../agents/session/card-lock.js";
import { shownState } from "../../agents/session/shown-state.js";
import { logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CardChanges } from "../../store/board/board-store.js";
import { toProjectSlug } from "../../store/projects/project-metas.js";
import { logHistory } from "../../store/projects/task-history.js";
import type { FocusContext } from "../context.js";
import { assertMayChangeCard } from "./deploy-card.js";
import { releaseCard, releaseUnmovedCard } from "./release-card.js";
import { nameTrackedCard } from "./tracked-card-ops.js";

interface OnProject {
  sessionId: string;
  projectSlug: string;
  /** The name of the card's new assignee. If it is empty, the assignee stays the same. */
  ownerName?: string;
}

/** Creates a card for the session's work. A card that the session tracked before stays on its board. */
export async function linkCard(
  ctx: FocusContext,
  { sessionId, projectSlug: slug, newCardTitle, ownerName }: OnProject & { newCardTitle: string },
): Promise<FocusSession> {
  const session = await existing(ctx, sessionId, "Focus session not found");
  await assertProject(ctx, slug);
  await assertMayChangeCard(ctx, session, session.cardLink?.projectSlug);
  const store = await ctx.getFocusStore();
  let linked = session;
  const card = await createCard(ctx, {
    slug,
    origin: "focus",
    card: {
      title: newCardTitle.trim(),
      prompt: `Tracked by Focus session "${nameOf(session)}"`,
      isolation: "direct",
      ...marksOf(sessionId, ownerName),
    },
    async complete({ id: cardId }) {
      linked = await store.setCardLink(sessionId, { projectSlug: slug, cardId, cardTimeMsAtStart: 0 });
      return undefined;
    },
  });
  await releaseUnmovedCard(ctx, session.cardLink);
  await nameCard(ctx, linked);
  await note(slug, card, `Focus session "${nameOf(session)}" tracking card ${card.id}`, "linked");
  return linked;
}

/** Makes a session track an existing card. From then on, users can't start or move the card on the board. */
export async function adoptCard(
  ctx: FocusContext,
  { sessionId, projectSlug: slug, cardId, ownerName }: OnProject & { cardId: string },
): Promise<FocusSession> {
  const session = await existing(ctx, sessionId, "Focus session not found");
  assertTracksNone(session);
  await assertProject(ctx, slug);
  await assertMayChangeCard(ctx, session, slug);
  // Wait for the card's lock, because the card may just be starting on the board, and then can't be adopted.
  return withCardLock(cardId, async () => {
    const board = await ctx.getBoardManager(slug);
    const card = await assertAdoptable(ctx, slug, await board.getCard(cardId));
    const store = await ctx.getFocusStore();
    const adopted = await store.mutate(sessionId, (current) => {
      // Check again, because another window may have chosen another card in the meantime.
      assertTracksNone(current);
      const cardTimeMsAtStart = card.totalTimeMs ?? 0;
      current.cardLink = { projectSlug: slug, cardId, adopted: true, cardTimeMsAtStart };
    });
    await board
      .updateCard(cardId, marksOf(sessionId, ownerName))
      .catch((error: unknown) =>
        logFailure("focus", `failed to mark focusSessionId on adopted card ${cardId}`, error),
      );
    await nameCard(ctx, adopted);
    await note(slug, card, `Focus session "${nameOf(session)}" adopted card ${cardId}`, "linked");
    return adopted;
  });
}

/** Writes the user's name on the card, so that colleagues see who works on it although it stays in its column. */
async function nameCard(ctx: FocusContext, { id, cardLink }: FocusSession): Promise<void> {
  if (!cardLink) return;
  await nameTrackedCard(ctx, id, cardLink).catch((error: unknown) =>
    logFailure("focus", `card ${cardLink.cardId} doesn't say whose it is`, error),
  );
}

function assertTracksNone({ cardLink }: FocusSession): void {
  if (cardLink) throw new RpcError("BAD_REQUEST", "Session already tracks a card");
}

async function assertAdoptable(
  ctx: FocusContext,
  slug: string,
  card: Readonly<Card> | null,
): Promise<Readonly<Card>> {
  if (!card) throw new RpcError("NOT_FOUND", "Card not found");
  if (card.columnId !== BACKLOG_COLUMN)
    throw new RpcError("BAD_REQUEST", "Only Backlog cards can be adopted");
  const [sessions, project] = await Promise.all([
    ctx.getFocusStore().then((store) => store.list()),
    ctx.registry.get(slug),
  ]);
  const isItsOwn = ({ projectSlug, cardId }: FocusCardLink) =>
    cardId === card.id && (projectSlug === slug || projectSlug === project?.id);
  if (sessions.some(({ cardLink }) => cardLink && isItsOwn(cardLink)))
    throw new RpcError("BAD_REQUEST", "Card is already tracked by another Focus session");
  const record = await ctx
    .getSessionManager(slug)
    .then((records) => records.get(card.id))
    .catch(() => null);
  if (record && shownState(ctx, record) === "running")
    throw new RpcError("BAD_REQUEST", "Card has a running board session");
  return card;
}

/** Moves the session's card to Done and stops tracking it. */
export async function completeTrackedCard(
  ctx: FocusContext,
  { sessionId }: { sessionId: string },
): Promise<{ ok: true } & UnmergedWork> {
  const { cardLink } = await existing(ctx, sessionId, "Session not found");
  if (!cardLink) throw noCard();
  return withCardLock(cardLink.cardId, async () => {
    // Check again, because another window may have completed the card in the meantime.
    const session = await existing(ctx, sessionId, "Session not found");
    if (session.cardLink?.cardId !== cardLink.cardId) throw noCard();
    return { ok: true, ...(await complete(ctx, session, cardLink)) };
  });
}

function noCard(): RpcError {
  return new RpcError("BAD_REQUEST", "Session has no tracked card");
}

/**
 * Moves the card to Done and clears the session's link to it. Returns the card's unmerged work, if an agent worked on
 * the card before the session took it over.
 */
async function complete(
  ctx: FocusContext,
  session: FocusSession,
  link: FocusCardLink,
): Promise<UnmergedWork | undefined> {
  const { cardId } = link;
  const slug = await toProjectSlug(link.projectSlug);
  const board = await ctx.getBoardManager(slug);
  const card = await board.getCard(cardId);
  if (!card) throw new RpcError("NOT_FOUND", "Tracked card not found");
  const toDone = () => changeColumn(ctx, { slug, cardId, toColumnId: DONE_COLUMN, isFocus: true });
  let unmerged: UnmergedWork | undefined;
  await releaseCard(ctx, link, async () => {
    ({ unmerged } = await toDone());
  });
  await note(slug, card, `Focus session "${nameOf(session)}" completed card ${cardId}`, "completed");
  await board
    .updateCard(cardId, { focusSessionId: undefined })
    .catch((error: unknown) =>
      logFailure("focus", `failed to clear focusSessionId on card ${cardId}`, error),
    );
  await (await ctx.getFocusStore()).clearCardLink(session.id);
  try {
    // Check the column again, because the card may have been moved back to the backlog at the same time, for example by
    // the end of the session.
    const now = await board.getCard(cardId);
    if (now && now.columnId !== DONE_COLUMN) await toDone();
  } catch (error) {
    logFailure("focus", `done-move verification failed for card ${cardId}`, error);
  }
  return unmerged;
}

async function existing(ctx: FocusContext, sessionId: string, otherwise: string): Promise<FocusSession> {
  const session = await (await ctx.getFocusStore()).get(sessionId);
  if (!session) throw new RpcError("NOT_FOUND", otherwise);
  return session;
}

async function assertProject({ registry }: FocusContext, slug: string): Promise<void> {
  if (!(await registry.get(slug))) throw new RpcError("NOT_FOUND", "Project not found");
}

function nameOf({ id, name }: FocusSession): string {
  return name || id;
}

function marksOf(focusSessionId: string, ownerName = ""): CardChanges {
  const assignee = ownerName.trim();
  return { focusSessionId, ...(assignee && { assignee }) };
}

/** Adds an event to the project's history. Never throws, because the change itself has succeeded. */
async function note(slug: string, card: Readonly<Card>, cardPrompt: string, action: string): Promise<void> {
  const event = { projectSlug: slug, cardTitle: card.title, cardPrompt, action };
  await logHistory(slug, event).catch((error: unknown) =>
    logFailure("focus", `card ${card.id} was not noted in its project's history`, error),
  );
}
