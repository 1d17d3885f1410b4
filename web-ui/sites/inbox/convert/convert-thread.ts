import type { InboxThread } from "../../../../common/mail/inbox.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { longCall, type RpcInputs, server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { startCard } from "../../../shell/cards/start-card.js";
import { KeptState } from "../../../shell/kept-state.js";
import { refreshThreads } from "../list/thread-list.js";
import { type ConvertForm, emptyForm, type NextStep } from "./convert-form.js";

export type KeptForm = KeptState<ConvertForm>;

/** By thread, until its card is made: nobody types a task twice. */
const forms = new Map<string, KeptForm>();

export function openForm(thread: InboxThread): KeptForm {
  const known = forms.get(thread.threadId);
  if (known) return known;
  const form = new KeptState(emptyForm(thread));
  forms.set(thread.threadId, form);
  return form;
}

/** Lets an agent work out what the thread asks for. What somebody types meanwhile stays. */
export async function readTask(form: KeptForm, { threadId, subject }: InboxThread): Promise<void> {
  const { task: before, isReading } = form.get();
  if (isReading) return;
  form.change({ isReading: true });
  const found: Partial<ConvertForm> = { isReading: false, readError: null };
  try {
    const answer = await server.inbox.inferTask.mutate({ threadId, subject }, longCall);
    if (answer.inference) {
      const { type, task, messageCount } = answer.inference;
      Object.assign(found, { messageCount }, form.get().task === before && { type, task });
    } else found.readError = answer.error || "Could not work out what this thread is asking for.";
  } catch (error) {
    found.readError = errorSentence(error);
  }
  form.change(found);
}

/** Makes the card; null when it could not be made. */
export async function convertThread(
  input: RpcInputs["inbox"]["convertToTask"],
): Promise<{ slug: string; cardId: string } | null> {
  try {
    const card = await server.inbox.convertToTask.mutate(input, longCall);
    forms.delete(input.threadId);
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
