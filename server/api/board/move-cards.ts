import { cp, rm } from "node:fs/promises";
import { appendCardNote } from "../../../common/card-note.js";
import type { Card } from "../../../common/records/board.js";
import { TRASH_COLUMN } from "../../../common/records/columns.js";
import { cardWorkedMs } from "../../../common/time/card-time.js";
import { whyNotMovable } from "../../agents/cards/card-hold.js";
import { createCard } from "../../agents/cards/create-card.js";
import { deleteCard } from "../../agents/cards/delete-card.js";
import { assertNotFocusManaged } from "../../agents/cards/focus-check.js";
import type { CardRef } from "../../agents/cards/trash-card.js";
import { withCardLock } from "../../agents/session/card-lock.js";
import { noteMailCard } from "../../integrations/inbox/note-mail-card.js";
import { isMissing } from "../../lib/file-error.js";
import { errorMessage, logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { lateChanges } from "../../store/board/card-differences.js";
import { getCardAssetsDir } from "../../store/paths.js";
import type { ServerContext } from "../context.js";
import { type LeaveTickets, ticketsToLeave } from "./leave-tickets.js";
import { addComment, deleteComment, listComments, type TeamComment } from "./team-cloud.js";

export interface MovedCards {
  moved: { oldId: string; newId: string; title: string }[];
  skipped: { cardId: string; reason: string }[];
}

/**
 * Moves cards to another project's board, where each gets a new id. If a card can't be moved, skips it and returns the
 * reason.
 */
export async function moveCards(
  ctx: ServerContext,
  { sourceSlug, destSlug, cardIds }: { sourceSlug: string; destSlug: string; cardIds: string[] },
): Promise<MovedCards> {
  await assertNotFocusManaged(ctx, cardIds);
  if (sourceSlug === destSlug) {
    throw new RpcError("BAD_REQUEST", "Source and destination projects must be different");
  }
  if (!(await ctx.registry.get(destSlug))) {
    throw new RpcError("NOT_FOUND", `Destination project "${destSlug}" not found`);
  }
  const [from, to] = await Promise.all([ctx.getBoardManager(sourceSlug), ctx.getBoardManager(destSlug)]);
  const leaveTickets = ticketsToLeave(ctx, from, to);
  const result: MovedCards = { moved: [], skipped: [] };
  for (const cardId of cardIds) {
    try {
      result.moved.push(await withCardLock(cardId, () => moveOne(ctx, from, to, { cardId, leaveTickets })));
    } catch (error) {
      result.skipped.push({ cardId, reason: errorMessage(error) || "unknown error" });
    }
  }
  return result;
}

async function moveOne(
  ctx: ServerContext,
  from: ProjectBoard,
  to: ProjectBoard,
  { cardId, leaveTickets }: { cardId: string; leaveTickets: LeaveTickets },
) {
  const card = await from.getCard(cardId);
  if (!card) throw new Error("card not found in source");
  const reason = await whyNotMovable(ctx, from.slug, card);
  if (reason) throw new Error(reason);
  const newId = await copyCard(ctx, from, to, await leaveTickets(card));
  // Check that the copy still exists. Another machine may have moved the card at the same moment, and deleted the copy
  // again.
  const made = await to.getCard(newId);
  if (!made) throw new Error("The copy was deleted, so the card stays here. Try again.");
  const [old, copy] = [
    { slug: from.slug, cardId },
    { slug: to.slug, cardId: newId },
  ];
  await ctx.timeAutoLog.cardMoved(old, copy).catch((error: unknown) => {
    logFailure("board", `${newId} doesn't know which of its hours were logged`, error);
  });
  try {
    await copyLateChanges(ctx, from, to, { cardId, copy: made, leaveTickets });
    await deleteCard(ctx, old, { isMoved: true });
  } catch (error) {
    await undoCopy(ctx, from, cardId, copy, error);
  }
  const { threadId } = card.sourceEmail ?? {};
  // The mail thread follows its card, so that the client's next mail is assigned to the new board, too.
  if (threadId) await noteMailCard(ctx, threadId, { ...copy, title: card.title }, cardId);
  await rm(getCardAssetsDir(from.slug, cardId), { recursive: true, force: true }).catch(() => undefined);
  return { oldId: cardId, newId, title: card.title };
}

/**
 * Deletes the copy and throws the error again, because the original is still on its board. If the original is gone, the
 * move has worked after all.
 */
async function undoCopy(
  ctx: ServerContext,
  from: ProjectBoard,
  cardId: string,
  copy: CardRef,
  error: unknown,
): Promise<void> {
  try {
    if (!(await from.getCard(cardId))) return;
    await deleteCard(ctx, copy, { isMoved: true });
  } catch {
    const project = (await ctx.registry.get(copy.slug))?.name ?? copy.slug;
    throw new Error(
      `It was copied to ${project}, but nobody could say whether the original is gone. Look at both projects, and ` +
        "delete the card that is too many.",
    );
  }
  await rm(getCardAssetsDir(copy.slug, copy.cardId), { recursive: true, force: true }).catch(() => undefined);
  throw error;
}

/** Returns why a card can't be moved now. Null if it can. The page asks this before the user chooses a project. */
export async function cardMoveRefusal(
  ctx: ServerContext,
  { slug, cardId }: CardRef,
): Promise<{ reason: string | null }> {
  const card = await (await ctx.getBoardManager(slug)).getCard(cardId);
  return { reason: card && (await whyNotMovable(ctx, slug, card)) };
}

interface Comments {
  copied: readonly TeamComment[];
  /** Comments that are added to the card's notes, because a local board has no comments. */
  noted: readonly TeamComment[];
}

async function commentsFor(
  ctx: ServerContext,
  from: ProjectBoard,
  to: ProjectBoard,
  cardId: string,
): Promise<Comments> {
  const isShared = async ({ slug }: ProjectBoard) => (await ctx.registry.get(slug))?.cloudSynced === true;
  const comments = (await isShared(from)) ? await listComments(ctx, { slug: from.slug, cardId }) : [];
  return (await isShared(to)) ? { copied: comments, noted: [] } : { copied: [], noted: comments };
}

function fieldsFor(card: Readonly<Card>, { noted }: Comments) {
  // Leave out the fields that only make sense in the old project.
  const { repos: _repos, repoBaseRefs: _refs, awaitsCloud: _waits, ...fields } = card;
  return { ...fields, notes: noted.reduce(withComment, fields.notes) };
}

/** Copies a card completely, or not at all. */
async function copyCard(
  ctx: ServerContext,
  from: ProjectBoard,
  to: ProjectBoard,
  card: Readonly<Card>,
): Promise<string> {
  const comments = await commentsFor(ctx, from, to, card.id);
  const columnId = await columnFor(to, card.columnId);
  const copy = await createCard(ctx, {
    slug: to.slug,
    origin: "move",
    wish: `${from.slug}/${card.id} to ${to.slug}`,
    // Include the time that is still running, because the clock of the copy only starts once an agent works on it.
    card: { ...fieldsFor(card, comments), columnId, totalTimeMs: cardWorkedMs(card, 0, Date.now()) },
    async complete({ id }) {
      await copyComments(ctx, comments.copied, { slug: to.slug, cardId: id });
      const assets = getCardAssetsDir(to.slug, id);
      try {
        await copyFolder(getCardAssetsDir(from.slug, card.id), assets);
      } catch (error) {
        await rm(assets, { recursive: true, force: true }).catch(() => undefined);
        throw error;
      }
      return undefined;
    },
  });
  return copy.id;
}

/**
 * Copies what others have changed on the original since it was copied. The card's own fields come after the comments,
 * because they change more often and the original is deleted right afterwards.
 */
async function copyLateChanges(
  ctx: ServerContext,
  from: ProjectBoard,
  to: ProjectBoard,
  { cardId, copy, leaveTickets }: { cardId: string; copy: Readonly<Card>; leaveTickets: LeaveTickets },
): Promise<void> {
  const comments = await commentsFor(ctx, from, to, cardId);
  await copyComments(ctx, comments.copied, { slug: to.slug, cardId: copy.id });
  const original = await from.getCard(cardId);
  const late = original ? lateChanges(fieldsFor(await leaveTickets(original), comments), copy) : {};
  if (Object.keys(late).length > 0) await to.updateCard(copy.id, late);
}

function withComment(notes: string | undefined, comment: TeamComment): string {
  const { body, author_name: author, created_at: at } = comment;
  return appendCardNote(notes ?? "", body, new Date(at), author || "Team");
}

/**
 * Adds the missing comments, and deletes duplicates. An interrupted attempt may have copied some, and another machine
 * may be copying them, too.
 */
async function copyComments(
  ctx: ServerContext,
  comments: readonly TeamComment[],
  card: CardRef,
): Promise<void> {
  if (comments.length === 0) return;
  for (const { body, author_name: authorName } of subtractComments(comments, await listComments(ctx, card))) {
    await addComment(ctx, { ...card, body, ...(authorName && { authorName }) });
  }
  const there = (await listComments(ctx, card)).toSorted((a, b) => a.id - b.id);
  const copies = there.filter(({ body }) => comments.some((comment) => comment.body === body));
  for (const { id } of subtractComments(copies, comments)) {
    await deleteComment(ctx, { ...card, commentId: id }).catch((error: unknown) => {
      logFailure("board", `${card.cardId} has a comment twice`, error);
    });
  }
}

/**
 * Returns the comments that `others` doesn't have. If `comments` has a text more often than `others`, returns the last
 * comments with that text.
 */
function subtractComments(comments: readonly TeamComment[], others: readonly TeamComment[]): TeamComment[] {
  const left = others.map(({ body }) => body);
  return comments.filter(({ body }) => {
    const at = left.indexOf(body);
    if (at >= 0) left.splice(at, 1);
    return at < 0;
  });
}

/**
 * Returns the card's column if the board has it, otherwise the first one. In an unknown column, the card would be
 * invisible.
 */
async function columnFor(board: ProjectBoard, columnId: string): Promise<string> {
  const columns = await board.getColumns();
  const isThere = columnId === TRASH_COLUMN || columns.some(({ id }) => id === columnId);
  return isThere ? columnId : (columns[0]?.id ?? columnId);
}

async function copyFolder(from: string, to: string): Promise<void> {
  await cp(from, to, { recursive: true }).catch((error: unknown) => {
    if (!isMissing(error)) throw error;
  });
}
