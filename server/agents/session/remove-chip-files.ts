import type { Card } from "../../../common/records/board.js";
import type { AgentsContext } from "../context.js";
import { listAllCards } from "./list-all-cards.js";

export async function removeChipFiles(
  ctx: Pick<AgentsContext, "registry" | "getBoardManager" | "chips">,
  card: Readonly<Card>,
): Promise<void> {
  // Only read the other cards if they may share folders with this one.
  const cards = card.addDirs?.length ? await listAllCards(ctx).catch(() => null) : null;
  await ctx.chips.removeChipRunFiles(card, cards);
}
