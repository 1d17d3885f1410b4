import type { FocusCardLink } from "../../../common/records/focus-session.js";
import { cardWorkedMs } from "../../../common/time/card-time.js";
import { logFailure } from "../../lib/log.js";
import { toProjectSlug } from "../../store/projects/project-metas.js";
import type { FocusContext } from "../context.js";

/**
 * Call this when a session stops tracking a card. Runs `move`, and records how much of the card's time is already on
 * the session's own time sheet. Otherwise that time would be logged again for the card.
 */
export async function releaseCard(
  ctx: FocusContext,
  { projectSlug, cardId, cardTimeMsAtStart }: FocusCardLink,
  move: () => Promise<unknown> = async () => undefined,
): Promise<void> {
  const board = await ctx.getBoardManager(await toProjectSlug(projectSlug));
  await ctx.timeAutoLog.takenOver(board.slug, cardId, async () => {
    await move();
    const card = await board.getCard(cardId).catch(() => null);
    // Links from older versions don't say how much time an adopted card already had. Without that, we don't know how
    // much the session has added, so count nothing.
    return card && cardTimeMsAtStart !== undefined ? cardWorkedMs(card, cardTimeMsAtStart, Date.now()) : 0;
  });
}

/**
 * Like `releaseCard`, for a card that stays in its column. Never throws, because the session no longer tracks the card
 * by then.
 */
export async function releaseUnmovedCard(
  ctx: FocusContext,
  link: FocusCardLink | null | undefined,
): Promise<void> {
  if (!link) return;
  await releaseCard(ctx, link).catch((error: unknown) => {
    logFailure("focus", `the time of card ${link.cardId} may be offered twice`, error);
  });
}
