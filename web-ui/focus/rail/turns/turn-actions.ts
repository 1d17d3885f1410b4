import type { FocusTurn } from "../../../../common/focus/snapshots.js";
import { counted } from "../../../kit/counted.js";
import { confirmDialog } from "../../../kit/dialog-queue.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { longCall, server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { pageCache } from "../../../shell/page-cache.js";
import { runOnceAtATime, useUnderWay } from "../../../shell/under-way.js";
import {
  type ReviewModel,
  restoreQuestion,
  reviewResultText,
  type SnapshotRef,
  snapshotLabel,
  staysSentence,
} from "./turn-rows.js";

const RESTORE = "restore a turn ";
const REVIEW = "review a turn ";

export function useIsRestoring(sessionId: string): boolean {
  return useUnderWay(RESTORE).includes(sessionId);
}

interface RestoreOptions {
  sessionId: string;
  turns: readonly FocusTurn[];
  /** Sends a text to the agent. Null if the agent isn't running. */
  onSend: ((text: string) => void) | null;
}

/** Asks the user, and then restores the folder to a recorded state. This continues even if the user leaves the page. */
export async function restoreTurn(
  to: SnapshotRef,
  { sessionId, turns, onSend }: RestoreOptions,
): Promise<void> {
  const label = snapshotLabel(to, turns);
  try {
    const files = await server.focus.turns.preview.query({ sessionId, ...to });
    if (!files) return showToast("That snapshot is gone.", "error");
    if (files.every(({ stays }) => stays)) {
      const isSame = files.length === 0;
      const rest = isSame
        ? `The folder already matches ${label}.`
        : `Nothing to restore. ${staysSentence(files)}`;
      return showToast(rest, "info");
    }
    const { message, ...question } = restoreQuestion(files, label);
    if (!(await confirmDialog(message, { ...question, danger: true }))) return;
    const answer = await runOnceAtATime(RESTORE + sessionId, () =>
      server.focus.turns.restore.mutate({ sessionId, ...to }, longCall),
    );
    if (!answer) return;
    if (!answer.ok) return showToast(answer.reason, "error");
    const notice =
      `I restored the files in this folder to how they were ${label}. Read a file again before you edit it; what you ` +
      "read earlier may be out of date.";
    const count = answer.paths.filter(({ stays }) => !stays).length;
    showToast(
      `Restored ${counted(count, "file")} to ${label}. ${staysSentence(answer.paths)}`.trim(),
      "success",
      {
        actions: onSend ? [{ label: "Tell Claude", run: () => onSend(notice) }] : [],
      },
    );
  } catch (error) {
    showToast(errorSentence(error), "error");
  } finally {
    void pageCache.focus.turns.list.invalidate({ sessionId });
  }
}

/** Asks a model to review a turn. Only one review runs at a time, because each of them is expensive. */
export async function reviewTurn(
  sessionId: string,
  turn: number,
  { model, label }: { model: ReviewModel; label: string },
): Promise<void> {
  if (isReviewing) return;
  isReviewing = true;
  try {
    const result = await runOnceAtATime(`${REVIEW}${sessionId} ${turn} ${label}`, () =>
      server.focus.review.reviewTurn.mutate({ sessionId, turn, model }, longCall),
    );
    if (result) showToast(reviewResultText(label, turn, result), result.added > 0 ? "success" : "info");
  } catch (error) {
    showToast(errorSentence(error), "error");
  } finally {
    isReviewing = false;
    void pageCache.focus.review.list.invalidate({ sessionId });
  }
}

let isReviewing = false;

/** Whether a turn of any session is being reviewed. */
export function useIsReviewing(): boolean {
  return useUnderWay(REVIEW).length > 0;
}

/** Returns the label of the model that is reviewing a turn. Null if there is none. */
export function useReviewer(sessionId: string, turn: number): string | null {
  const beginning = `${sessionId} ${turn} `;
  const own = useUnderWay(REVIEW).find((name) => name.startsWith(beginning));
  return own ? own.slice(beginning.length) : null;
}
