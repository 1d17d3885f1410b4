import type { Card } from "../../../common/records/board.js";
import { BACKLOG_COLUMN } from "../../../common/records/columns.js";
import type { CardInput } from "../../store/board/board-store.js";
import type { CoworkerStore } from "../../store/cowork/coworker-store.js";
import type { AgentsContext } from "../context.js";
import { startSession } from "./start-session.js";

/** A request of Cowork, and the card whose agent carries it out. */
export interface ItemCard {
  slug: string;
  cardId: string;
  itemId: string;
}

export interface ItemCardRequest {
  slug: string;
  card: Omit<CardInput, "columnId">;
  /** What a board takes only for a card that it has. */
  afterwards?: Partial<Card>;
  /** An item that is there already, or what a new one is made of. */
  item: string | { type: string; title: string; input: unknown };
  /** Throws for a card that the board did not keep as it was given. The card is taken back then. */
  checkStored?(card: Readonly<Card>): void;
}

type Context = AgentsContext & { getCoworkerStore(): Promise<CoworkerStore> };

/** Makes a card and links it to its item. Without both there is neither, unless the item was there before. */
export async function createItemCard(ctx: Context, request: ItemCardRequest): Promise<ItemCard> {
  const { slug, item } = request;
  const items = await ctx.getCoworkerStore();
  if (typeof item === "string" && !(await items.get(item)))
    throw new Error(`CoworkerItem not found: ${item}`);
  const board = await ctx.getBoardManager(slug);
  const columns = await board.getColumns();
  const columnId = (columns.find(({ id }) => id === BACKLOG_COLUMN) ?? columns[0])?.id ?? BACKLOG_COLUMN;
  const { id: cardId } = await board.createCard({ ...request.card, columnId });
  try {
    if (request.afterwards) await board.updateCard(cardId, request.afterwards);
    if (request.checkStored) {
      const stored = await board.getCard(cardId);
      if (stored) request.checkStored(stored);
    }
    const state = { status: "handed-off", links: { boardCardId: cardId, boardProjectSlug: slug } };
    const linked = await (typeof item === "string"
      ? items.update(item, state)
      : items.create({ ...item, ...state }));
    return { slug, cardId, itemId: linked.id };
  } catch (error) {
    await board.deleteCard(cardId).catch(() => undefined);
    throw error;
  }
}

/** The same, and brings the card's agent to work. When it may not start, card and item stay for another try. */
export async function startItemCard(ctx: Context, request: ItemCardRequest): Promise<ItemCard> {
  const made = await createItemCard(ctx, request);
  await startSession(ctx, made);
  return made;
}
