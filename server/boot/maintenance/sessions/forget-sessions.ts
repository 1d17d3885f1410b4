import { isCardLocked } from "../../../agents/session/card-lock.js";
import { resolveWorktreePath } from "../../../agents/worktrees/worktrees.js";
import type { ServerContext } from "../../../api/context.js";
import { hasNotice } from "../../../integrations/tickets/notices.js";
import { getDefaultWorktreeDir } from "../../../store/paths.js";
import { FILES_AT_ONCE, mapInParallel } from "../../../store/trust/map-in-parallel.js";
import { isOutdated } from "./find-remedy.js";

/**
 * Deletes session records that seem to be outdated, after checking each one again. Uses a single change for all,
 * because there are thousands after a long absence and each change writes the whole file.
 */
export async function forgetSessions(
  ctx: ServerContext,
  slug: string,
  cardIds: readonly string[],
  signal: AbortSignal,
): Promise<void> {
  const isNeeded = await mapInParallel(
    cardIds,
    FILES_AT_ONCE,
    // Keep the record if the card still has a worktree, or a notice about a comment, because the comment is in the
    // record.
    async (id) =>
      (await resolveWorktreePath(getDefaultWorktreeDir(), id)) !== null ||
      (await hasNotice(slug, id, "comment")),
  );
  const unneeded = new Set(cardIds.filter((_, at) => !isNeeded[at]));
  if (unneeded.size === 0) return;
  const [board, sessions] = await Promise.all([ctx.getBoardManager(slug), ctx.getSessionManager(slug)]);
  const cards = new Map((await board.getCards()).map((card) => [card.id, card]));
  if (signal.aborted) return;
  await sessions.removeEach((record) => {
    const card = unneeded.has(record.taskId) && cards.get(record.taskId);
    return !!card && !isCardLocked(record.taskId) && isOutdated(record, card);
  });
}
