import type { FocusCardLink } from "../../../common/records/focus-session.js";
import { cardWorkedMs } from "../../../common/time/card-time.js";
import { logFailure } from "../../lib/log.js";
import type { FocusContext } from "../context.js";

/**
 * Moves a card that a session in Focus tracks no longer. What its clock ran for the session is on the session's own time
 * sheet, so it is noted before anybody logs it as the card's.
 */
export async function letCardGo(
  ctx: FocusContext,
  { projectSlug, cardId, cardTimeMsAtStart }: FocusCardLink,
  move: () => Promise<unknown> = async () => undefined,
): Promise<void> {
  const board = await ctx.getBoardManager(projectSlug);
  await ctx.timeAutoLog.takenOver(board.slug, cardId, async () => {
    await move();
    const card = await board.getCard(cardId).catch(() => null);
    // Older links of adopted cards don't say when the session's time began.
    return card && cardTimeMsAtStart !== undefined ? cardWorkedMs(card, cardTimeMsAtStart, Date.now()) : 0;
  });
}

/** For a card that stays where it is. Its session has let go of it by then, whatever is noted. */
export async function cardWasLetGo(ctx: FocusContext, link: FocusCardLink | null | undefined): Promise<void> {
  if (!link) return;
  await letCardGo(ctx, link).catch((error: unknown) => {
    logFailure("focus", `the time of card ${link.cardId} may be offered twice`, error);
  });
}
