import { withPeriod } from "../../../common/with-period.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { showToast } from "../../kit/toast-store.js";
import { aboutCard } from "../cards/about-card.js";
import { refreshCards } from "../cards/card-lists.js";
import type { ApproveInput, ApproveResult } from "../cards/types.js";
import { askInDialog } from "../page-dialogs.js";
import { completionClient } from "../session-procedures.js";
import { LogTimeDialog } from "../time/log-time-dialog.js";
import type { TimeLogResult } from "../time/types.js";
import { timeLogName, whileCompleting, whileLoggingTime } from "./completing.js";
import {
  handleCompletionOutcome,
  showCompletionFailure,
  showMergeNotice,
  showPushNotice,
} from "./handle-outcome.js";
import { confirmUnpublished } from "./publish-gate.js";
import { hasOpenTime, mustLogTime, type TimedCard } from "./time-log-gate.js";

export interface CompleteCardOptions {
  /** The card to pass to `gate`. Missing if it couldn't be loaded. */
  card?: TimedCard | null;
  /** Decides whether to ask for the card's time. */
  gate?: (card?: TimedCard | null) => Promise<boolean>;
  /** Whether to complete the card only after its time was logged. */
  waitsForTime?: boolean;
  /** Shows the outcome on the caller's own screen. If it returns false, a notice shows the outcome instead. */
  onResult?: (result: ApproveResult, input: ApproveInput) => boolean;
}

/**
 * Completes a card from any screen: asks for its time if the user has to log it, merges its work and reports the
 * outcome. The user sees the report even if they have gone to another screen.
 */
export async function completeCard(
  slug: string,
  taskId: string,
  options: CompleteCardOptions = {},
): Promise<void> {
  const { card, gate = (timed) => mustLogTime(slug, timed), waitsForTime = false, onResult } = options;
  await whileCompleting({ slug, taskId }, async () => {
    if (!(await confirmUnpublished(slug, taskId))) return;
    const asks = (await hasOpenTime(slug, taskId)) && (await gate(card));
    const input = asks ? await inputWithTime(slug, taskId, waitsForTime) : { slug, taskId };
    if (!input) return;
    try {
      await settleCompletion(await completionClient.approve(input), input, onResult);
    } catch (error) {
      showCompletionFailure(error, input);
      void refreshCards();
    }
  });
}

/** Reports the outcome of `session.approve` or `session.finish`, and reloads the cards. */
export async function settleCompletion(
  result: ApproveResult,
  input: ApproveInput,
  onResult: CompleteCardOptions["onResult"] = () => false,
): Promise<void> {
  showMergeNotice(result, input);
  showPushNotice(result, input);
  const refreshed = refreshCards();
  if (!onResult(result, input)) handleCompletionOutcome(result, input, completionClient, refreshCards);
  // Wait until the card shows as completed, otherwise the user could complete it again. If it wasn't completed, they
  // can continue at once.
  if (result.ok) await refreshed;
}

/**
 * Asks for the card's time, and returns the request that completes the card. Null if the card shouldn't be completed.
 */
async function inputWithTime(slug: string, taskId: string, waits: boolean): Promise<ApproveInput | null> {
  const answer = await askForTime(slug, taskId);
  if (answer === "cancelled") return null;
  if (answer === "skipped") return { slug, taskId };
  const input = { slug, taskId, markTeamworkComplete: answer.markTwComplete };
  if (!waits) {
    void reportUnloggedTime(slug, taskId, answer);
    return input;
  }
  try {
    await answer.work;
    return input;
  } catch (error) {
    const reason = withPeriod(errorSentence(error));
    const text = `Time logging failed, so the card was not completed: ${reason}`;
    showToast(text, "error", { sticky: true, key: timeLogName(taskId), ...aboutCard(slug, taskId) });
    return null;
  }
}

/** Logs the time of a card that is already done. If that fails, the user is notified and can try again. */
export async function logTimeAfterwards(slug: string, cardId: string): Promise<void> {
  const answer = await askForTime(slug, cardId, { isAfterwards: true });
  if (typeof answer !== "string") await reportUnloggedTime(slug, cardId, answer);
}

/** Waits until the time is logged. If that fails, notifies the user. */
export async function reportUnloggedTime(
  slug: string,
  cardId: string,
  { work }: TimeLogResult,
  rest = "",
): Promise<void> {
  try {
    await work;
  } catch (error) {
    const options = { sticky: true, key: timeLogName(cardId), ...aboutCard(slug, cardId) };
    const advice = "Log it again with Log time on the card.";
    showToast(`Time logging failed: ${withPeriod(errorSentence(error))}${rest} ${advice}`, "error", options);
  }
}

/** Shows the Log Time dialog of a card, from any screen. Returns "cancelled" also if the dialog is already open. */
export async function askForTime(
  slug: string,
  cardId: string,
  { isAfterwards = false } = {},
): Promise<TimeLogResult | "skipped" | "cancelled"> {
  const answer = await whileLoggingTime(cardId, () =>
    askInDialog<TimeLogResult | "skipped" | "cancelled">((give) => (
      <LogTimeDialog
        slug={slug}
        cardId={cardId}
        isAfterwards={isAfterwards}
        onSubmitted={give}
        onSkipped={() => give("skipped")}
        onCancel={() => give("cancelled")}
      />
    )),
  );
  return answer ?? "cancelled";
}
