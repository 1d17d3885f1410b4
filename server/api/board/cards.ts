import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { withAddedNotes } from "../../../common/note-additions.js";
import type { Card } from "../../../common/records/board.js";
import { BACKLOG_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import { slugOf } from "../../agents/session/card-session.js";
import { stopCardEmulator } from "../../agents/session/emulator.js";
import { RpcError } from "../../lib/rpc-error.js";
import { siteOfUpdate } from "../../sites/updates/update-prompt.js";
import type { CardQuery } from "../../store/board/board-store.js";
import { getCardAssetsDir } from "../../store/paths.js";
import type { ServerContext } from "../context.js";
import { inBackground, OK } from "./background.js";
import type { CardView, ListedCard } from "./card-view.js";
import { assertNotFocusManaged } from "./focus-check.js";
import { changeColumn } from "./move-card.js";

export interface CardPlace {
  slug: string;
  cardId: string;
}

/** A board hands out the same records until its file changes, so that a poll has nothing to copy. */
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
  listed.set(card, rest);
  return rest;
}

export async function getCard(ctx: ServerContext, { slug, cardId }: CardPlace): Promise<CardView | null> {
  return (await ctx.getBoardManager(slug)).getCard(cardId);
}

/** The files that belong to a card, by name. */
export async function cardAssets(
  ctx: ServerContext,
  { slug, cardId }: CardPlace,
): Promise<{ filename: string; bytes: number }[]> {
  const folder = getCardAssetsDir(await slugOf(ctx, slug), cardId);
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
  }: CardPlace & {
    updates: Partial<Card>;
    /** The stored notes that an edit of them began from: what others have added since then is kept. */
    notesBase?: string;
  },
): Promise<CardView> {
  // Focus itself links the card to the task that its time is logged on.
  const isTaskLink = Object.keys(updates).join() === "teamworkTicketId";
  if (!isTaskLink) await assertNotFocusManaged(ctx, [cardId]);
  const board = await ctx.getBoardManager(slug);
  const { columnId, ...fields } = updates;
  if (columnId !== undefined) await moveOnUpdate(ctx, { slug, cardId, columnId });

  const { notes, ...others } = fields;
  if (notes === undefined || notesBase === undefined) return board.updateCard(cardId, fields);
  const card = await board.changeNotes(cardId, (stored) => withAddedNotes(notes, notesBase, stored));
  return Object.keys(others).length > 0 ? board.updateCard(cardId, others) : card;
}

/** A new column is a move, with all that follows from one. */
async function moveOnUpdate(
  ctx: ServerContext,
  { slug, cardId, columnId }: CardPlace & { columnId: string },
): Promise<void> {
  const card = await (await ctx.getBoardManager(slug)).getCard(cardId);
  if (!card || card.columnId === columnId) return;
  await changeColumn(ctx, { slug, cardId, toColumnId: columnId });
  if (columnId === TRASH_COLUMN) inBackground("board", `emulator of ${cardId}`, stopCardEmulator(cardId));
}

export async function setPrimaryAssignee(
  ctx: ServerContext,
  { slug, cardId, userId, name }: CardPlace & { userId: number | null; name: string | null },
) {
  await assertNotFocusManaged(ctx, [cardId]);
  await (await ctx.getBoardManager(slug)).updateCard(cardId, {
    primaryAssigneeUserId: userId ?? undefined,
    primaryAssigneeName: name ?? undefined,
    // It would go on naming the person who was responsible before.
    primaryAssigneeSub: undefined,
  });
  return OK;
}

export async function duplicateCard(ctx: ServerContext, { slug, cardId }: CardPlace): Promise<CardView> {
  await assertNotFocusManaged(ctx, [cardId]);
  const board = await ctx.getBoardManager(slug);
  const card = await board.getCard(cardId);
  if (!card) throw new RpcError("NOT_FOUND", `Card "${cardId}" not found`);
  const site = siteOfUpdate(card);
  const copy = await board.createCard({
    title: `${card.title} (copy)`,
    // Without its site there is nothing yet that the agent could change.
    prompt: site ? "" : card.prompt,
    columnId: BACKLOG_COLUMN,
    isolation: card.isolation,
    baseRef: card.baseRef,
    autoReview: card.autoReview,
    autoCommit: card.autoCommit,
    dangerouslySkipPermissions: card.dangerouslySkipPermissions,
    effort: card.effort,
    model: card.model,
    agent: card.agent,
    skills: card.skills,
    chipId: card.chipId,
    // What a chip brings along belongs to one run of it.
    ...(card.chipId ? {} : { tools: card.tools, addDirs: card.addDirs }),
    tags: card.tags,
    teamworkTicketId: card.teamworkTicketId,
    teamworkTicketTitle: card.teamworkTicketTitle,
  });
  const { notes, prompt } = card;
  const more = { ...(notes && { notes }), ...(site && { ...site, prompt }) };
  return Object.keys(more).length > 0 ? board.updateCard(copy.id, more) : copy;
}

export async function reorderCards(
  ctx: ServerContext,
  { slug, columnId, cardIds }: { slug: string; columnId: string; cardIds: string[] },
) {
  await (await ctx.getBoardManager(slug)).reorderCards(columnId, cardIds);
  return OK;
}
