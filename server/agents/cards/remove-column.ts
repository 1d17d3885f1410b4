import { wholeBoard } from "../../store/board/whole-board.js";
import type { AgentsContext } from "../context.js";
import { assertNotFocusManaged } from "./focus-check.js";
import { trashCard } from "./trash-card.js";

/**
 * Moves a column's cards to the trash, then removes the column. If one of the cards has to stay, the column stays too.
 */
export async function removeColumn(
  ctx: AgentsContext,
  { slug, columnId }: { slug: string; columnId: string },
): Promise<void> {
  const board = wholeBoard(await ctx.getBoardManager(slug));
  const isLocked = (await board.getColumns()).some(({ id, locked }) => id === columnId && locked);
  const cards = isLocked ? [] : await board.getCards(columnId);
  const ids = cards.map(({ id }) => id);
  await assertNotFocusManaged(ctx, ids);
  for (const cardId of ids) await trashCard(ctx, { slug, cardId });
  await board.removeColumn(columnId);
}
