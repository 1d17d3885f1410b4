/*
 * Sends the server calls for renaming, pausing, moving and completing a session, then brings
 * caches and toasts in line with the result. Renaming, pausing and moving turn a rejected call
 * into an error toast, so the caller needn't catch it. Moving and completing continue in the
 * completion modules, which get functions from here to look up the card or its need for a time
 * entry when they want it.
 */
import { errorSentence } from "../../kit/error-sentence.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { refreshCards } from "../cards/card-lists.js";
import type { MoveAnswer } from "../cards/move-card.js";
import { completeCard } from "../completion/complete-card.js";
import { followMove } from "../completion/move-to-column.js";
import { pageCache } from "../page-cache.js";
import { needsManualTimeLog } from "../session-actions.js";
import { sessionKey } from "../session-order.js";
import type { ActiveSession } from "./session-snapshot.js";

/*
 * The actions of a row in the list of active sessions. The row may be gone when the response arrives, so each function
 * handles its own result.
 */

export async function renameSession(session: ActiveSession, title: string): Promise<boolean> {
  const { kind, projectSlug: slug, taskId } = session;
  try {
    if (kind === "focus")
      await server.focus.updateSetup.mutate({ sessionId: taskId, patch: { name: title } });
    else await server.session.renameCard.mutate({ slug, cardId: taskId, title });
  } catch (error) {
    showToast(`Rename failed: ${errorSentence(error)}`, "error");
    return false;
  }
  // Changes the title in the cached list at once, so the row doesn't show the old name until the
  // next poll. If nothing is cached, `sessions` is undefined and stays so.
  const key = sessionKey(session);
  pageCache.project.activeSessions.setData(undefined, (sessions) =>
    sessions?.map((other) => (sessionKey(other) === key ? { ...other, taskTitle: title } : other)),
  );
  void refreshCards();
  if (kind === "focus") void pageCache.focus.list.invalidate();
  return true;
}

export async function pauseSession({ projectSlug: slug, taskId }: ActiveSession): Promise<void> {
  try {
    await server.session.stop.mutate({ slug, taskId });
    void refreshCards();
  } catch (error) {
    showToast(`Pause failed: ${errorSentence(error)}`, "error");
  }
}

export async function moveSession(
  session: ActiveSession,
  column: { id: string; title: string },
): Promise<void> {
  const { projectSlug: slug, taskId, taskTitle } = session;
  // Declared outside the `try`, so that `followMove` can run after it. An error in there is then
  // not reported as a failed move.
  let answer: MoveAnswer;
  try {
    answer = await server.board.moveCard.mutate({ slug, cardId: taskId, toColumnId: column.id });
  } catch (error) {
    showToast(`Move failed: ${errorSentence(error)}`, "error");
    return;
  }
  showToast(`Moved "${taskTitle}" to ${column.title}`, "success");
  // A function, so the card is only fetched if `followMove` calls it. A failed fetch gives null
  // instead of an error.
  const timed = () => pageCache.board.getCard.fetch({ slug, cardId: taskId }).catch(() => null);
  await followMove(slug, { id: taskId, title: taskTitle }, column.id, { answer, timed });
}

export function completeSession({ projectSlug: slug, taskId }: ActiveSession): Promise<void> {
  return completeCard(slug, taskId, { gate: () => mustAskForTime(slug, taskId), waitsForTime: true });
}

/**
 * Whether to ask for the card's time before completing it. False if this can't be determined, so that the card can
 * still be completed.
 */
async function mustAskForTime(slug: string, cardId: string): Promise<boolean> {
  try {
    // The two reads don't depend on each other and run side by side. If either fails, the `catch`
    // answers false. `staleTime: 0` keeps cached destinations from being used as if they were
    // current.
    const [destinations, card] = await Promise.all([
      pageCache.time.cardDestinations.fetch({ slug }, { staleTime: 0 }),
      pageCache.board.getCard.fetch({ slug, cardId }),
    ]);
    return needsManualTimeLog(destinations, card ?? {});
  } catch {
    return false;
  }
}
