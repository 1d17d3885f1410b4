import type { Card } from "../../../common/records/board.js";
import type { AgentsContext } from "../context.js";
import { listAllCards } from "./list-all-cards.js";

/** Removes the files that a card's run made for its capabilities. */
export async function removeChipFiles(
  ctx: Pick<AgentsContext, "registry" | "getBoardManager" | "chips">,
  card: Readonly<Card>,
): Promise<void> {
  // The others only matter for folders that they may share with this one.
  const cards = card.addDirs?.length ? await listAllCards(ctx).catch(() => null) : null;
  await ctx.chips.removeChipRunFiles(card, cards);
}
