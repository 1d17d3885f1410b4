import { afterEach, describe, expect, it } from "vitest";
import { type DialogRequest, resolveDialog, subscribeDialogs } from "../dialog-queue.js";
import { DraftEntry, DraftKind, DraftScope } from "./drafts.js";

let questions: readonly DialogRequest[] = [];
subscribeDialogs((queue) => {
  questions = queue;
});
afterEach(() => {
  for (const { id } of questions) resolveDialog(id, null);
});

describe("leaving a dialog with drafts", () => {
  const open = () => {
    const [scope, kind] = [new DraftScope(), new DraftKind<string>()];
    return { scope, first: kind.entryOf(scope, "first"), second: kind.entryOf(scope, "second") };
  };

  it("asks nothing about forms that are untouched, saved or switched off", async () => {
    const { scope, first, second } = open();
    first.change("typed");
    await first.save("typed", async () => {});
    second.change("typed");
    second.isUsed = false;
    expect(await scope.confirmLeave()).toBe(true);
  });

  it.each<[string, () => Promise<unknown>, number]>([
    ["nothing when the save under way is through", async () => {}, 0],
    ["when that save is refused", () => Promise.reject(new Error("No")), 1],
    ["when that save left something out", async () => false, 1],
  ])("asks %s", async (_, answer, asked) => {
    const { scope, first } = open();
    let answerNow = () => {};
    const gate = new Promise<void>((done) => {
      answerNow = done;
    });
    first.change("typed");
    const saving = first.save("typed", () => gate.then(answer)).catch(() => {});
    const leaving = scope.confirmLeave();
    expect(await scope.confirmLeave()).toBe(false);
    expect(questions).toHaveLength(0);
    answerNow();
    await saving;
    await expect.poll(() => questions.length).toBe(asked);
    for (const { id } of questions) resolveDialog(id, true);
    expect(await leaving).toBe(true);
  });

  it.each([
    ["stays and keeps them", false, "typed"],
    ["leaves without them, and does not ask again", true, undefined],
  ])("asks once, then %s", async (_, answer, kept) => {
    const { scope, first } = open();
    first.change("typed");
    const leaving = scope.confirmLeave();
    expect(questions).toMatchObject([
      { opts: { title: "Unsaved changes", confirmLabel: "Discard and leave", cancelLabel: "Stay" } },
    ]);
    for (const { id } of questions) resolveDialog(id, answer);
    expect(await leaving).toBe(answer);
    expect(first.typed?.value).toBe(kept);
    if (answer) expect(await scope.confirmLeave()).toBe(true);
  });
});

it("keeps what was typed during a save", async () => {
  const draft = new DraftEntry<{ name: string }>();
  draft.change({ name: "sent" });
  const saving = draft.save({ name: "sent" }, async () => {});
  draft.change({ name: "typed since" });
  await saving;
  expect(draft.typed?.value).toEqual({ name: "typed since" });
});
