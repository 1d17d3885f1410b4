import { linkedCard } from "../../../../common/cowork/linked-card.js";
import type { CoworkItem } from "../../../../common/records/cowork-items.js";
import type { SessionRecord } from "../../../../common/records/session.js";
import { RpcError } from "../../../lib/rpc-error.js";
import type { CoworkerStore } from "../../../store/cowork/coworker-store.js";
import type { CoworkContext } from "../../context.js";

/** An item whose agent creates a chip. */
type BuilderItem = Extract<CoworkItem, { kind: "chip-builder" }>;

export interface BuildYourOwnRun {
  store: CoworkerStore;
  item: Readonly<BuilderItem>;
  /** The folder in which the run's agent works. Null if the run has no session. */
  workspace: string | null;
}

export async function findBuildYourOwnRun(ctx: CoworkContext, itemId: string): Promise<BuildYourOwnRun> {
  const store = await ctx.getCoworkerStore();
  const item = await store.get(itemId);
  if (item?.kind !== "chip-builder" || !linkedCard(item.links)) {
    throw new RpcError("NOT_FOUND", "That Build Your Own run isn't there anymore.");
  }
  return { store, item, workspace: (await sessionOf(ctx, item))?.workspacePath ?? null };
}

/** Returns the session of the item's card. Null if there is none. */
export async function sessionOf(
  ctx: CoworkContext,
  { links }: Pick<CoworkItem, "links">,
): Promise<Readonly<SessionRecord> | null> {
  const card = linkedCard(links);
  return card && (await (await ctx.getSessionManager(card.slug)).get(card.cardId));
}
