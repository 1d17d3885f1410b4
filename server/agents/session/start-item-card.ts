import type { Card } from "../../../common/records/board.js";
import type { CoworkerStore } from "../../store/cowork/coworker-store.js";
import { createCard, type NewCard } from "../cards/create-card.js";
import type { AgentsContext } from "../context.js";
import { startSession } from "./start-session.js";

/** An item of Cowork, and the card whose agent works on it. */
export interface ItemCard {
  slug: string;
  cardId: string;
  itemId: string;
}

export interface ItemCardRequest {
  slug: string;
  /** With "chip", the agent asks before it acts, whatever the card's own settings say. */
  origin?: "request" | "chip";
  card: NewCard;
  /** The id of an existing item, or the data for a new one. */
  item: string | { type: string; title: string; input: unknown };
  /** Throws if the board didn't store the card as requested. The card is then removed again. */
  checkStored?(card: Readonly<Card>): void;
}

type Context = AgentsContext & { getCoworkerStore(): Promise<CoworkerStore> };

/** Creates a card and links it to its item. If either fails, neither is kept, except an item that existed before. */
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

/**
 * Creates a card like `createItemCard`, and starts its agent. If the agent can't start, the card and the item stay for
 * another attempt.
 */
export async function startItemCard(ctx: Context, request: ItemCardRequest): Promise<ItemCard> {
  const made = await createItemCard(ctx, request);
  await startSession(ctx, made);
  return made;
}
