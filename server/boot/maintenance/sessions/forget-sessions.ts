import { resolveWorktreePath } from "../../../agents/git/worktrees.js";
import { isCardInTurn } from "../../../agents/session/card-queue.js";
import type { ServerContext } from "../../../api/context.js";
import { getDefaultWorktreeDir } from "../../../store/paths.js";
import { FILES_AT_ONCE, mapSideBySide } from "../../../store/trust/side-by-side.js";
import { isOutdated } from "./find-remedy.js";

/**
 * Removes the records that seem to be outdated, each only if it still is. After an absence there are thousands, and
 * each change writes the whole file.
 */
export async function forgetSessions(
  ctx: ServerContext,
  slug: string,
  cardIds: readonly string[],
  signal: AbortSignal,
): Promise<void> {
  const worktrees = await mapSideBySide(cardIds, FILES_AT_ONCE, (id) =>
    resolveWorktreePath(getDefaultWorktreeDir(), id),
  );
  const withoutWork = new Set(cardIds.filter((_, at) => worktrees[at] === null));
  if (withoutWork.size === 0) return;
  const [board, sessions] = await Promise.all([ctx.getBoardManager(slug), ctx.getSessionManager(slug)]);
  const cards = new Map((await board.getCards()).map((card) => [card.id, card]));
  if (signal.aborted) return;
  await sessions.removeEach((record) => {
    const card = withoutWork.has(record.taskId) && cards.get(record.taskId);
    return !!card && !isCardInTurn(record.taskId) && isOutdated(record, card);
  });
}
