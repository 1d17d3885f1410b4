import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import type { UnmergedWork } from "../../../common/completion/results.js";
import type { Card } from "../../../common/records/board.js";
import { BACKLOG_COLUMN } from "../../../common/records/columns.js";
import { changeColumn } from "../../agents/cards/change-column.js";
import { createCard } from "../../agents/cards/create-card.js";
import * as removal from "../../agents/cards/delete-card.js";
import { assertNotFocusManaged } from "../../agents/cards/focus-check.js";
import * as doors from "../../agents/cards/trash-card.js";
import { RpcError } from "../../lib/rpc-error.js";
import { siteOfUpdate } from "../../sites/updates/update-prompt.js";
import { siteOfDeploy } from "../../sites/wordpress/deploy-prompt.js";
import type { CardQuery } from "../../store/board/board-store.js";
import { copiedFields, type PageChanges } from "../../store/board/card-fields.js";
import { getCardAssetsDir } from "../../store/paths.js";
import type { ServerContext } from "../context.js";
import type { CardView, ListedCard } from "./card-view.js";
import { mergeCardTexts, splitTyped, type TextOrigins } from "./merge-card-texts.js";
import { OK } from "./ok.js";

export type CardRef = doors.CardRef;

/**
 * The listed form of each stored card. A board returns the same records until its file changes, so they needn't be
 * copied for each request.
 */
const listed = new WeakMap<Readonly<Card>, ListedCard>();

export async function getCards(
  ctx: ServerContext,
  { slug, columnId, ...query }: { slug: string; columnId?: string } & CardQuery,
): Promise<ListedCard[]> {
  const cards = await (await ctx.getBoardManager(slug)).getCards(columnId, query);
  return cards.map(toListed);
}

function toListed(card: Readonly<Card>): ListedCard {
  const known = listed.get(card);
  if (known) return known;
  const { notes: _notes, originalPrompt: _prompt, ...rest } = card;
  listed.set(card, Object.freeze(rest));
  return rest;
}

export async function getCard(ctx: ServerContext, { slug, cardId }: CardRef): Promise<CardView | null> {
  return (await ctx.getBoardManager(slug)).getCard(cardId);
}

/** Returns the files that belong to a card, sorted by name. */
export async function cardAssets({ slug, cardId }: CardRef): Promise<{ filename: string; bytes: number }[]> {
  const folder = getCardAssetsDir(slug, cardId);
  const names = await readdir(folder).catch(() => []);
  const files = await Promise.all(
    names.sort().map(async (filename) => {
      const stats = await stat(join(folder, filename)).catch(() => null);
      return stats?.isFile() ? { filename, bytes: stats.size } : null;
    }),
  );
  return files.filter((file) => file !== null);
}

export async function updateCard(
  ctx: ServerContext,
  {
    slug,
    cardId,
    updates,
    notesBase,
    began = { notes: notesBase },
    sent = {},
  }: CardRef & {
    updates: PageChanges;
    /** The notes from which the user started editing. Older pages send this instead of `began`. */
    notesBase?: string;
  } & Partial<TextOrigins>,
): Promise<CardView> {
  // Allow this one change while a session in Focus works on the card, because Focus itself links the card to the task
  // on which its time is logged.
  const isTaskLink = Object.keys(updates).join() === "teamworkTicketId";
  if (!isTaskLink) await assertNotFocusManaged(ctx, [cardId]);
  const board = await ctx.getBoardManager(slug);
  const { columnId, ...fields } = updates;
  // Treat a new column as a move, because a move also does what follows from it, such as logging the card's time in
  // Done.
  const card = columnId === undefined ? null : await board.getCard(cardId);
  if (card && columnId !== undefined && card.columnId !== columnId) {
    await changeColumn(ctx, { slug, cardId, toColumnId: columnId });
  }

  const { typed, others } = splitTyped(fields, began);
  if (Object.keys(typed).length === 0) return board.updateCard(cardId, fields);
  const changed = await board.changeTexts(cardId, (stored) => mergeCardTexts(stored, typed, { began, sent }));
  return Object.keys(others).length > 0 ? board.updateCard(cardId, others) : changed;
}

export async function setPrimaryAssignee(
  ctx: ServerContext,
  { slug, cardId, userId, name }: CardRef & { userId: number | null; name: string | null },
) {
  await assertNotFocusManaged(ctx, [cardId]);
  await (await ctx.getBoardManager(slug)).updateCard(cardId, {
    primaryAssigneeUserId: userId ?? undefined,
    primaryAssigneeName: name ?? undefined,
    // Clear the account id, too. Otherwise it would still be that of the person who was responsible before.
    primaryAssigneeSub: undefined,
  });
  return OK;
}

export async function duplicateCard(ctx: ServerContext, { slug, cardId }: CardRef): Promise<CardView> {
  await assertNotFocusManaged(ctx, [cardId]);
  const board = await ctx.getBoardManager(slug);
  const card = await board.getCard(cardId);
  if (!card) throw new RpcError("NOT_FOUND", `Card "${cardId}" not found`);
  const site = siteOfUpdate(card);
  const { tools: _tools, addDirs: _folders, ...withoutRun } = copiedFields(card);
  return createCard(ctx, {
    slug,
    origin: "copy",
    card: {
      // Leave out the tools and folders of a chip, because they only belong to one run of it.
      ...(card.chipId ? withoutRun : copiedFields(card)),
      ...site,
      // Keep the original prompt, because a deploy is recognised by it, even if the user has changed the current one.
      ...(siteOfDeploy(card) && { originalPrompt: card.originalPrompt }),
      title: `${card.title} (copy)`,
      prompt: card.prompt,
      columnId: BACKLOG_COLUMN,
    },
    // Put the new card's id into the prompt, because a deploy logs in with a file that is named after its card.
    ...(siteOfDeploy(card) && {
      complete: ({ id, prompt }) =>
        board.updateCard(id, { prompt: prompt.replaceAll(`${cardId}.json`, `${id}.json`) }),
    }),
  });
}

/** Moves a card. If that leaves unmerged work behind, the answer names its branch. */
export async function moveCard(
  ctx: ServerContext,
  move: CardRef & { toColumnId: string },
): Promise<{ ok: true } & UnmergedWork> {
  return { ...OK, ...(await changeColumn(ctx, move)).unmerged };
}

export async function trashCard(ctx: ServerContext, card: CardRef) {
  await doors.trashCard(ctx, card);
  return OK;
}

export async function deleteCard(ctx: ServerContext, card: CardRef) {
  await removal.deleteCard(ctx, card);
  return OK;
}

export async function emptyTrash(ctx: ServerContext, project: { slug: string }) {
  return { ...OK, ...(await removal.emptyTrash(ctx, project)) };
}

export async function reorderCards(
  ctx: ServerContext,
  { slug, columnId, cardIds }: { slug: string; columnId: string; cardIds: string[] },
) {
  await (await ctx.getBoardManager(slug)).reorderCards(columnId, cardIds);
  return OK;
}
