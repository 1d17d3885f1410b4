/*
 * Tests the dialog queue and the notices through their exported functions. Each test subscribes a
 * listener that keeps the latest list in `shown`, changes the list and then checks `shown`. The
 * state belongs to the modules, so what one test leaves behind is still there in the next.
 */
import { describe, expect, it } from "vitest";
import {
  confirmDialog,
  type DialogRequest,
  promptDialog,
  resolveDialog,
  subscribeDialogs,
} from "./dialog-queue.js";
import { dismissToast, showToast, subscribeToasts, type Toast, withdrawToast } from "./toast-store.js";

describe("the dialog queue", () => {
  it("shows one question at a time, in the order of asking", async () => {
    let shown: readonly DialogRequest[] = [];
    const opts = { title: "Ask", confirmLabel: "Answer" };
    const answers = [
      confirmDialog("one", opts),
      promptDialog("two", opts),
      confirmDialog("three", opts),
      promptDialog("four", opts),
    ];
    const stop = subscribeDialogs((queue) => {
      shown = queue;
    });
    // Keeps the array with four requests, to check at the end that answering replaces the queue
    // and leaves arrays already handed out unchanged.
    const first = shown;
    expect(shown.map(({ message }) => message)).toEqual(["one", "two", "three", "four"]);
    for (const answer of [true, "a name", false, null]) {
      const id = shown[0]?.id ?? 0;
      resolveDialog(id, answer);
      // A second answer to the same id must do nothing. If it reached the next question, the
      // prompt "two" would get `true` and resolve to null, not to "a name".
      resolveDialog(id, true);
    }
    expect(await Promise.all(answers)).toEqual([true, "a name", false, null]);
    expect(first).toHaveLength(4);
    expect(shown).toHaveLength(0);
    stop();
  });
});

describe("notices", () => {
  it("stay in order until they are dismissed", () => {
    let shown: readonly Toast[] = [];
    showToast("early");
    const stop = subscribeToasts((toasts) => {
      shown = toasts;
    });
    showToast("late", "error", { sticky: true });
    expect(shown.map(({ message, tone, sticky }) => [message, tone, sticky])).toEqual([
      ["early", "info", undefined],
      ["late", "error", true],
    ]);
    dismissToast(shown[0]?.id ?? 0);
    expect(shown.map(({ message }) => message)).toEqual(["late"]);
    stop();
  });

  it("replace an older one with the same key, until they are withdrawn", () => {
    let shown: readonly Toast[] = [];
    const stop = subscribeToasts((toasts) => {
      shown = toasts;
    });
    // Clears what the test before left, such as "late", because the checks below compare the whole
    // list.
    for (const { id } of shown) dismissToast(id);
    const messages = () => shown.map(({ message }) => message);
    showToast("first try", "error", { key: "start 1" });
    showToast("other card", "error", { key: "start 2" });
    for (const text of ["discarded", "discarded"]) showToast(text);
    showToast("second try", "error", { key: "start 1" });
    // The replacement stands at the end, not in the old place. Equal texts without a key both
    // stay.
    expect(messages()).toEqual(["other card", "discarded", "discarded", "second try"]);
    withdrawToast("start 1");
    expect(messages()).toEqual(["other card", "discarded", "discarded"]);
    stop();
  });
});
