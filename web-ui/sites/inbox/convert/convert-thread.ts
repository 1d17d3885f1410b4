import type { InboxThread } from "../../../../common/mail/inbox.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { DraftKind } from "../../../kit/forms/drafts.js";
import { longCall, type RpcInputs, server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { startCard } from "../../../shell/cards/start-card.js";
import { KeptState } from "../../../shell/kept-state.js";
import { refreshThreads } from "../list/thread-list.js";
import { type ConvertForm, type NextStep, type ReadTask, UNREAD_TASK } from "./convert-form.js";

/** The unsent forms by thread id. They are kept until the card is created, so that nobody has to type a task twice. */
export const convertDrafts = new DraftKind<ConvertForm>("mail-to-card", { startsSomething: true });

/** The tasks that were found, by thread and its newest mail, because a new mail may ask for something else. */
const readings = new Map<string, KeptState<ReadTask>>();

export function readingOf({ threadId, latestMessageId }: InboxThread): KeptState<ReadTask> {
  const key = `${threadId} ${latestMessageId}`;
  const reading = readings.get(key) ?? new KeptState(UNREAD_TASK);
  readings.set(key, reading);
  return reading;
}

/** Reads the task when the dialog opens. Does nothing if the task was read before or if the user has typed one. */
export async function readTaskAtFirst(thread: InboxThread): Promise<void> {
  const entry = convertDrafts.entryOf(thread.threadId);
  const isTyped = () => Boolean(entry.edits.typed.task?.trim());
  if (readingOf(thread).get().messageCount > 0 || isTyped()) return;
  await readTask(thread, () => !isTyped());
}

/** Reads the task again and replaces the current one. Text that the user types in the meantime stays. */
export async function readTaskAgain(thread: InboxThread): Promise<void> {
  const entry = convertDrafts.entryOf(thread.threadId);
  const before = entry.edits.typed.task;
  await readTask(thread, () => entry.edits.typed.task === before);
}

/**
 * Asks an agent what the thread wants. If `isWanted` still returns true after that, the answer replaces what the user
 * has typed.
 */
async function readTask(thread: InboxThread, isWanted: () => boolean): Promise<void> {
  const { threadId, subject } = thread;
  const reading = readingOf(thread);
  if (reading.get().isReading) return;
  reading.change({ isReading: true });
  const found: Partial<ReadTask> = { isReading: false, error: null };
  try {
    const answer = await server.inbox.inferTask.mutate({ threadId, subject }, longCall);
    if (answer.inference) {
      Object.assign(found, answer.inference);
      if (isWanted()) convertDrafts.entryOf(threadId).discard(["type", "task"]);
    } else found.error = answer.error || "Could not work out what this thread is asking for.";
  } catch (error) {
    found.error = errorSentence(error);
  }
  // If the user has typed the task, an error doesn't matter.
  reading.change(isWanted() ? found : { ...found, error: null });
}

/** Creates the card. Null if that failed. */
export async function convertThread(
  input: RpcInputs["inbox"]["convertToTask"],
): Promise<{ slug: string; cardId: string } | null> {
  try {
    const card = await server.inbox.convertToTask.mutate(input, longCall);
    convertDrafts.entryOf(input.threadId).discard();
    void refreshThreads();
    return card;
  } catch (error) {
    showToast(errorSentence(error, "Convert failed"), "error");
    return null;
  }
}

const outcomes = {
  start: "Task created and started.",
  "reply-then-start": "Task started. Write the reply and save it as a draft.",
};

/** Reports that the card was created, and starts its agent if the user wants that. */
export async function finishConversion(
  { slug, cardId }: { slug: string; cardId: string },
  next: NextStep,
): Promise<void> {
  if (next === "create") return showToast("Task created on the board.", "success");
  const isStarted = await startCard(
    { slug, cardId },
    {
      onFailed: (error) =>
        showToast(`The card was created, but starting it failed: ${errorSentence(error)}`, "error"),
    },
  );
  if (isStarted) showToast(outcomes[next], "success");
}
