import type { InboxThread } from "../../../../common/mail/inbox.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { DraftKind } from "../../../kit/forms/drafts.js";
import { longCall, type RpcInputs, server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { startCard } from "../../../shell/cards/start-card.js";
import { KeptState } from "../../../shell/kept-state.js";
import { refreshThreads } from "../list/thread-list.js";
import { type ConvertForm, type NextStep, type ReadTask, UNREAD_TASK } from "./convert-form.js";

/** By thread, until its card is made: nobody types a task twice. */
export const convertDrafts = new DraftKind<ConvertForm>("mail-to-card", { startsSomething: true });

/** By thread and its newest mail, which may ask for something else. */
const readings = new Map<string, KeptState<ReadTask>>();

export function readingOf({ threadId, latestMessageId }: InboxThread): KeptState<ReadTask> {
  const key = `${threadId} ${latestMessageId}`;
  const reading = readings.get(key) ?? new KeptState(UNREAD_TASK);
  readings.set(key, reading);
  return reading;
}

/** For a dialog that opens. A task that somebody has typed is theirs: nobody has asked for another one. */
export async function readTaskAtFirst(thread: InboxThread): Promise<void> {
  const entry = convertDrafts.entryOf(thread.threadId);
  const isTyped = () => Boolean(entry.edits.typed.task?.trim());
  if (readingOf(thread).get().messageCount > 0 || isTyped()) return;
  await readTask(thread, () => !isTyped());
}

/** Reads the task anew, in place of what stands there. What somebody types meanwhile stays. */
export async function readTaskAgain(thread: InboxThread): Promise<void> {
  const entry = convertDrafts.entryOf(thread.threadId);
  const before = entry.edits.typed.task;
  await readTask(thread, () => entry.edits.typed.task === before);
}

/** Lets an agent work out what the thread asks for. */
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
  // Whoever has typed the task themselves misses nothing.
  reading.change(isWanted() ? found : { ...found, error: null });
}

/** Makes the card; null when it could not be made. */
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

/** Tells what has become of a new card, and starts its agent if that is wanted. */
export async function goOnWithCard(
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
