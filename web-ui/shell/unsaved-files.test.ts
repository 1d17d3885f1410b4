/*
 * Checks the question that is asked before unsaved edits are lost, and that leaving is allowed
 * once no editor is registered.
 */
import { expect, it } from "vitest";
import { type DialogRequest, resolveDialog, subscribeDialogs } from "../kit/dialog-queue.js";
import { confirmDiscardUnsaved, registerUnsavedFiles } from "./unsaved-files.js";

let questions: readonly DialogRequest[] = [];
subscribeDialogs((queue) => {
  questions = queue;
});

it.each([
  [["a.txt"], "This file has unsaved edits: a.txt. Leaving discards them."],
  [[..."abcdefg"], "7 files have unsaved edits: a, b, c, d, e, and 2 more. Leaving discards them."],
])("asks before the changes to %j are lost", async (names, message) => {
  const [first = "", ...rest] = names;
  // Spreads the names over two editors, so that the message has to count and list them together.
  const unregister = [registerUnsavedFiles(() => [first]), registerUnsavedFiles(() => rest)];
  const leaving = confirmDiscardUnsaved();
  await Promise.resolve();
  expect(questions).toMatchObject([
    { message, opts: { title: "Unsaved changes", confirmLabel: "Discard and leave", cancelLabel: "Stay" } },
  ]);
  for (const { id } of questions) resolveDialog(id, false);
  expect(await leaving).toBe(false);
  // The registrations outlast a test case, so one left behind would add its names to the next.
  for (const remove of unregister) remove();
  expect(await confirmDiscardUnsaved()).toBe(true);
});
