import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, type RpcInputs, server } from "../../kit/rpc.js";
import { withdrawToast } from "../../kit/toast-store.js";
import { refusalCause } from "../refusal.js";
import { runOnceAtATime, useIsUnderWay } from "../under-way.js";
import { refreshCards } from "./card-lists.js";
import { isStartStopped, reportStartFailure, startCard, startName, withTakeOver } from "./start-card.js";

const CHAT_ELSEWHERE =
  "This card's chat lives on another machine. Start a fresh session here? " +
  "It will be primed with the synced brain and card history.";

/**
 * The comments of a client's review, if the agent revises a design because of them. The feedback then contains the
 * client's words.
 */
type Revision = RpcInputs["session"]["resume"]["revision"];

const resumeName = (cardId: string) => `resume ${cardId}`;

/**
 * Continues a card's conversation. Every screen uses this function. If the conversation isn't on this machine, asks
 * whether to start afresh. Reports a failure even if the user has gone to another screen. Returns true if the agent
 * runs, and false also if the card is already being resumed.
 */
export async function resumeCard(
  slug: string,
  taskId: string,
  feedback?: string,
  revision?: Revision,
): Promise<boolean> {
  const isResumed = await runOnceAtATime(resumeName(taskId), async () => {
    withdrawToast(startName(taskId));
    try {
      const input = { slug, taskId, feedback, revision };
      const call = () => server.session.resume.mutate(input, longCall);
      return (await withTakeOver(slug, taskId, call)) !== null;
    } catch (error) {
      if (isStartStopped(error)) return false;
      if (refusalCause(error, "NO_LOCAL_TRANSCRIPT")) {
        return askToStartAfresh({ slug, cardId: taskId, promptOverride: feedback, revision }, error);
      }
      reportStartFailure(slug, taskId, errorSentence(error));
      return false;
    }
  });
  if (isResumed) void refreshCards();
  return isResumed ?? false;
}

export function useIsResuming(cardId: string): boolean {
  return useIsUnderWay(resumeName(cardId));
}

/** Starts a new conversation although the old one could be continued. Asks first. */
export async function startAfresh(slug: string, cardId: string): Promise<boolean> {
  const question =
    "The agent begins this task anew, with the card's prompt and without knowing what was said before. The files that it " +
    "has changed stay as they are.";
  if (!(await confirmDialog(question, { title: "Start afresh", confirmLabel: "Start afresh" }))) return false;
  return startCard({ slug, cardId, afresh: true });
}

async function askToStartAfresh(input: RpcInputs["session"]["start"], refusal: unknown): Promise<boolean> {
  const sentence = errorSentence(refusal);
  // Some agents never store their chat. Then ask with the server's message, which says so.
  const question = sentence.includes("another machine") ? CHAT_ELSEWHERE : sentence;
  if (!(await confirmDialog(question, { title: "Start afresh", confirmLabel: "Start afresh" }))) return false;
  return startCard({ ...input, afresh: true });
}
