import { BUILD_YOUR_OWN } from "../../../../common/cowork/build-your-own.js";
import { isObject, type JsonObject } from "../../../../common/json.js";
import type { CoworkerItem } from "../../../../common/records/cowork.js";
import type { SessionRecord } from "../../../../common/records/session.js";
import { RpcError } from "../../../lib/rpc-error.js";
import type { CoworkerStore } from "../../../store/cowork/coworker-store.js";
import type { CoworkContext } from "../../context.js";

export interface BuildYourOwnRun {
  store: CoworkerStore;
  item: Readonly<CoworkerItem>;
  input: Readonly<JsonObject>;
  /** Null while the run has no session. */
  workspace: string | null;
}

export async function findBuildYourOwnRun(ctx: CoworkContext, itemId: string): Promise<BuildYourOwnRun> {
  const store = await ctx.getCoworkerStore();
  const item = await store.get(itemId);
  const input = inputOf(item);
  if (!item || input.chipId !== BUILD_YOUR_OWN || !cardOf(item)) {
    throw new RpcError("NOT_FOUND", "That Build Your Own run isn't there anymore.");
  }
  return { store, item, input, workspace: (await sessionOf(ctx, item))?.workspacePath ?? null };
}

export const inputOf = (item: Readonly<CoworkerItem> | null): JsonObject =>
  isObject(item?.input) ? item.input : {};

function cardOf({ links }: Readonly<CoworkerItem>): { slug: string; cardId: string } | null {
  const { boardProjectSlug: slug, boardCardId: cardId } = links ?? {};
  return typeof slug === "string" && slug && typeof cardId === "string" && cardId ? { slug, cardId } : null;
}

/** The session of the card that works on an item. */
export async function sessionOf(
  ctx: CoworkContext,
  item: Readonly<CoworkerItem>,
): Promise<Readonly<SessionRecord> | null> {
  const card = cardOf(item);
  return card && (await (await ctx.getSessionManager(card.slug)).get(card.cardId));
}
