import { cp, rm } from "node:fs/promises";
import type { Card } from "../../../common/records/board.js";
import { TRASH_COLUMN } from "../../../common/records/columns.js";
import { createCard } from "../../agents/cards/create-card.js";
import { deleteCard, openSessionState } from "../../agents/cards/delete-card.js";
import { assertNotFocusManaged } from "../../agents/cards/focus-check.js";
import { forgetActiveCards } from "../../agents/cards/trash-card.js";
import { withCard } from "../../agents/session/card-queue.js";
import { slugOf } from "../../agents/session/card-session.js";
import { isMissing } from "../../lib/file-error.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { getCardAssetsDir } from "../../store/paths.js";
import type { ServerContext } from "../context.js";

export interface MovedCards {
  moved: { oldId: string; newId: string; title: string }[];
  skipped: { cardId: string; reason: string }[];
}

/** Moves cards to another project's board, where each gets a new id. */
export async function moveCards(
  ctx: ServerContext,
  { sourceSlug, destSlug, cardIds }: { sourceSlug: string; destSlug: string; cardIds: string[] },
): Promise<MovedCards> {
  await assertNotFocusManaged(ctx, cardIds);
  const [source, destination] = await Promise.all([slugOf(ctx, sourceSlug), slugOf(ctx, destSlug)]);
  if (source === destination) {
    throw new RpcError("BAD_REQUEST", "Source and destination projects must be different");
  }
  if (!(await ctx.registry.get(destination))) {
    throw new RpcError("NOT_FOUND", `Destination project "${destSlug}" not found`);
  }
  const [from, to] = await Promise.all([ctx.getBoardManager(source), ctx.getBoardManager(destination)]);
  const result: MovedCards = { moved: [], skipped: [] };
  for (const cardId of cardIds) {
    try {
      result.moved.push(await withCard(cardId, () => moveOne(ctx, from, to, cardId)));
    } catch (error) {
      result.skipped.push({ cardId, reason: errorMessage(error) || "unknown error" });
    }
  }
  await Promise.all([source, destination].map((slug) => forgetActiveCards(ctx, slug)));
  return result;
}

async function moveOne(ctx: ServerContext, from: ProjectBoard, to: ProjectBoard, cardId: string) {
  const card = await movableCard(ctx, from, cardId);
  const newId = await copyCard(ctx, from, to, card);
  // From here on the copy is the card, whatever becomes of the source.
  await deleteCard(ctx, { slug: from.slug, cardId });
  await rm(getCardAssetsDir(from.slug, cardId), { recursive: true, force: true }).catch(() => undefined);
  return { oldId: cardId, newId, title: card.title };
}

async function movableCard(ctx: ServerContext, from: ProjectBoard, cardId: string): Promise<Readonly<Card>> {
  const card = await from.getCard(cardId);
  if (!card) throw new Error("card not found in source");
  const state = await openSessionState(ctx, from.slug, cardId);
  if (state) throw new Error(`session is ${state} — stop it before moving`);
  return card;
}

/** Copies a card whole, or not at all. */
async function copyCard(
  ctx: ServerContext,
  from: ProjectBoard,
  to: ProjectBoard,
  card: Readonly<Card>,
): Promise<string> {
  // Repositories are those of its old project, and so is what it waits for.
  const { repos: _repos, repoBaseRefs: _refs, awaitsCloud: _waits, ...fields } = card;
  const columnId = await columnFor(to, card.columnId);
  const copy = await createCard(ctx, {
    slug: to.slug,
    origin: "move",
    card: { ...fields, columnId },
    async complete({ id }) {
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

/** In a column that the board doesn't have the card would show nowhere. */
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
