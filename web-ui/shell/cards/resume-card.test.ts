/*
 * Runs `resumeCard` against faked server calls and the real queues of dialogs and toasts.
 * `readAlong` plays the user: it confirms what is asked, dismisses what is reported and records
 * the texts. One test covers refusals that lead to a new conversation, the other a refusal that
 * ends the attempt.
 */
import { afterEach, expect, it, vi } from "vitest";
import { resolveDialog, subscribeDialogs } from "../../kit/dialog-queue.js";
import { queryClient } from "../../kit/rpc.js";
import { dismissToast, subscribeToasts } from "../../kit/toast-store.js";
import { answerCalls, Refusal } from "../page-server.fixture.js";
import { resumeCard } from "./resume-card.js";

afterEach(() => {
  // The query client is shared by the whole module, so cached answers would otherwise reach the
  // next test.
  queryClient.clear();
  vi.unstubAllGlobals();
});

/** Confirms every question, and collects all texts that the user sees. */
function readAlong() {
  const texts: string[] = [];
  const ends = [
    subscribeDialogs((queue) => {
      for (const { id, message } of queue) {
        texts.push(message);
        // Answers only after the current notification has finished, so that the queue doesn't
        // change while its listeners are being called.
        queueMicrotask(() => resolveDialog(id, true));
      }
    }),
    subscribeToasts((toasts) => {
      for (const { id, message } of toasts) {
        texts.push(message);
        queueMicrotask(() => dismissToast(id));
      }
    }),
  ];
  // A message that is still queued at the next notification is recorded again, hence the set.
  return { texts: () => [...new Set(texts)], end: () => ends.forEach((end) => void end()) };
}

const noChat = { type: "NO_LOCAL_TRANSCRIPT" };
/**
 * Must match the question in `resumeCard` word for word. It replaces the server's sentence if that
 * contains "another machine", as in the first case; the second case keeps the server's own.
 */
const elsewhere =
  "This card's chat lives on another machine. Start a fresh session here? It will be primed with the synced brain and card history.";

it.each([
  ["lives elsewhere", new Refusal("This card's chat lives on another machine. Start?", noChat), elsewhere],
  ["was never kept", new Refusal("Cursor keeps no chat. Start?", noChat), "Cursor keeps no chat. Start?"],
])("starts afresh with the client's requests if the chat %s", async (_, refusal, question) => {
  const start = vi.fn(async () => ({ taskId: "c1" }));
  const resume = () => {
    throw refusal;
  };
  answerCalls({ "session.resume": resume, "session.start": start });
  const user = readAlong();
  const revision = { threadIds: ["t1"] };
  expect(await resumeCard("shop", "c1", "Make it blue", revision)).toBe(true);
  user.end();
  // The feedback arrives as `promptOverride`, and the revision goes along unchanged, so the new
  // conversation loses neither.
  expect(start).toHaveBeenCalledWith({
    ...{ slug: "shop", cardId: "c1", promptOverride: "Make it blue", revision, afresh: true },
  });
  expect(user.texts()).toEqual([question]);
});

// This refusal carries no cause, so no question is asked: its message is the only text, and the
// result is false.
it("shows the reason of any other refusal", async () => {
  const resume = () => {
    throw new Refusal("This card runs on Cursor, which is not installed on this machine.");
  };
  answerCalls({ "session.resume": resume });
  const user = readAlong();
  expect(await resumeCard("shop", "c1")).toBe(false);
  user.end();
  expect(user.texts()).toEqual(["This card runs on Cursor, which is not installed on this machine."]);
});
