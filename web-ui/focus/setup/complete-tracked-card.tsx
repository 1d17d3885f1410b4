import type { UnmergedWork } from "../../../common/completion/results.js";
import type { FocusCardLink, FocusSession } from "../../../common/records/focus-session.js";
import { unloggedTime } from "../../../common/time/entries.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { largeAnswer, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { aboutCard } from "../../shell/cards/about-card.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import { confirmCompleteHere } from "../../shell/completion/ask-while-working.js";
import { completeCard } from "../../shell/completion/complete-card.js";
import { reportStartedCards } from "../../shell/completion/report-started-cards.js";
import { reportUnmergedMove } from "../../shell/completion/unmerged-move.js";
import { pageCache } from "../../shell/page-cache.js";
import { askInDialog } from "../../shell/page-dialogs.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import {
  FocusTeamworkLogDialog,
  type FocusTeamworkLogDialogProps,
} from "../rail/timer/focus-teamwork-log-dialog.js";
import { CompletingCardDialog } from "./completing-card-dialog.js";

export interface CompletedCard {
  /** Resolves once the dialog for unlogged time is closed, or at once if there is none. */
  time: Promise<void>;
}

const workName = (sessionId: string) => `complete tracked card ${sessionId}`;

/**
 * Returns `complete`, which moves the card that a session tracks to Done and then offers to log the unlogged time. It
 * returns null if the card wasn't moved. Its notices and dialogs appear wherever the user is by then.
 */
export function useCompleteTrackedCard(sessionId: string) {
  const isCompleting = useIsUnderWay(workName(sessionId));
  const complete = () => runOnceAtATime(workName(sessionId), () => completeTrackedCard(sessionId));
  return { isCompleting, complete };
}

/** Returns whether time can be logged in Teamwork. Undefined until we know, or if we can't find out. */
export function useCanLogTime(): boolean | undefined {
  return rpc.teamwork.isConfigured.useQuery().data?.configured;
}

async function completeTrackedCard(sessionId: string): Promise<CompletedCard | null> {
  try {
    // Read the card and its time first. Completing the card removes it from the session, and the time after that no
    // longer belongs to the card.
    const time = await timeToLog(sessionId);
    if (!time) {
      showToast("No tracked card to complete — it may already be unlinked.", "error");
      void pageCache.focus.get.invalidate({ sessionId });
      return null;
    }
    const { cardContext } = time;
    if (cardContext && !(await confirmCompleteHere(cardContext.projectSlug, cardContext.cardId))) return null;
    const willOfferLog = unloggedMs(time.session) > 0 && (await isTeamworkConfigured());
    const answer = await whileShowing(willOfferLog, () =>
      server.focus.completeTrackedCard.mutate({ sessionId }),
    );
    if (!cardContext || !explainUnmerged(answer, cardContext)) showToast("Card completed", "success");
    if (cardContext) {
      void reportStartedCards({ slug: cardContext.projectSlug, taskId: cardContext.cardId });
    }
    void pageCache.focus.get.invalidate({ sessionId });
    void pageCache.focus.list.invalidate();
    void refreshCards();
    return { time: willOfferLog ? askForTime(time) : Promise.resolve() };
  } catch (error) {
    showToast(errorSentence(error), "error");
    return null;
  }
}

function explainUnmerged(work: UnmergedWork, { projectSlug, cardId }: FocusCardLink): boolean {
  const { about } = aboutCard(projectSlug, cardId);
  const complete = () => completeCard(projectSlug, cardId, { gate: async () => false });
  return reportUnmergedMove(work, cardId, about, complete);
}

type TimeToLog = Omit<FocusTeamworkLogDialogProps, "onClose">;

async function timeToLog(sessionId: string): Promise<TimeToLog | null> {
  const { session } = await server.focus.get.query({ sessionId }, largeAnswer);
  if (!session?.cardLink) return null;
  return { session, cardContext: session.cardLink, fromCompletion: true };
}

function unloggedMs({ timeEntries, activeTimeEntryId }: FocusSession): number {
  return unloggedTime(timeEntries, activeTimeEntryId).ms;
}

/** Whether the session has unlogged time. Throws if that can't be determined. */
export async function hasHoursLeft(sessionId: string): Promise<boolean> {
  const { session } = await server.focus.get.query({ sessionId }, largeAnswer);
  return session !== null && unloggedMs(session) > 0;
}

async function isTeamworkConfigured(): Promise<boolean> {
  const answer = await pageCache.teamwork.isConfigured.fetch().catch(() => null);
  return answer?.configured ?? false;
}

async function whileShowing<Answer>(willOfferLog: boolean, complete: () => Promise<Answer>): Promise<Answer> {
  let close = () => {};
  void askInDialog<void>((answer) => {
    close = answer;
    return <CompletingCardDialog willOfferLog={willOfferLog} />;
  });
  try {
    return await complete();
  } finally {
    close();
  }
}

function askForTime(time: TimeToLog): CompletedCard["time"] {
  return askInDialog<void>((answer) => <FocusTeamworkLogDialog {...time} onClose={answer} />);
}
