import type { Card } from "../../../common/records/board.js";
import type { CoworkerStore } from "../../store/cowork/coworker-store.js";
import { createCard, type NewCard } from "../cards/create-card.js";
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
  /** A chip's run asks before it acts, whatever the card says of itself. */
  origin?: "request" | "chip";
  card: NewCard;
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
  let itemId = "";
  const { id: cardId } = await createCard(ctx, {
    slug,
    origin: request.origin ?? "request",
    card: request.card,
    async complete({ id }) {
      const stored = request.checkStored && (await (await ctx.getBoardManager(slug)).getCard(id));
      if (stored) request.checkStored?.(stored);
      const status = "handed-off";
      const card = { boardCardId: id, boardProjectSlug: slug };
      const linked = await (typeof item === "string"
        ? items.update(item, ({ links }) => ({ status, links: { ...links, ...card } }))
        : items.create({ ...item, status, links: card }));
      itemId = linked.id;
      return undefined;
    },
  });
  return { slug, cardId, itemId };
}

/** The same, and brings the card's agent to work. When it may not start, card and item stay for another try. */
export async function startItemCard(ctx: Context, request: ItemCardRequest): Promise<ItemCard> {
  const made = await createItemCard(ctx, request);
  await startSession(ctx, made);
  return made;
}
