/*
 * Feeds whole screens, written as arrays of rows, to `readAgentInput` and checks what would
 * receive the next keys. The cases pair screens that look alike, such as a numbered list typed
 * into the box and a real menu, so a looser check for one kind shows up as a wrong result for the
 * other.
 */
import { expect, it } from "vitest";
import { readAgentInput } from "./agent-input.js";

const rule = "─".repeat(40);
const box = (text: string) => ({ kind: "box", text });
const question = { kind: "choice", name: "question" };
const trust = { kind: "choice", name: "folder trust check" };
const none = { kind: "none" };

// In "a typed arrow" the last arrow is in row 2, but the box starts at row 1, the last arrow
// directly below a rule. With no rule between them, both rows are joined to "Look: ❯ here". In "a
// cut one" the chosen row shrinks to "Yes,Itrustth…", which is longer than six characters and
// begins the full answer.
it.each([
  ["an empty box", [rule, "❯ ", rule, "  ? for shortcuts"], box("")],
  ["a wrapped text", ["● Done.", rule, "❯ Fix the", "  login", rule], box("Fix the login")],
  [
    "a list that was typed",
    ["❯ Hi", rule, "❯ 1. Read", "  2. Write", "  Esc to cancel", rule],
    box("1. Read 2. Write Esc to cancel"),
  ],
  [
    "typed answers with a footer",
    [rule, "❯ Yes", "  No", "  Enter to select", rule],
    box("Yes No Enter to select"),
  ],
  ["a typed arrow", [rule, "❯ Look:", "  ❯ here", rule], box("Look: ❯ here")],
  ["the box below an earlier list", ["Answers", "❯ 1. Red", "  2. Blue", rule, "❯ ", rule], box("")],
  [
    "a line for the shell",
    [rule, "❯ ", rule, "Done", rule, "! rm -rf x", rule],
    { kind: "shell", text: "rm -rf x" },
  ],
  ["an exclamation in a text", [rule, "❯ Stop", "  ! now", rule], box("Stop ! now")],
  ["a question", [rule, " Which?", "", " ❯ 1. Red", "   2. Blue", "", " Esc to cancel"], question],
  [
    "an answer below a rule",
    [" Which?", "", "   1. Red", "   2. Blue", rule, " ❯ 3. Chat about this", " Esc to cancel"],
    question,
  ],
  ["a question without numbers", [" Sure?", "", " ❯ Yes", "   No", "", " Enter to confirm"], question],
  ["the trust check", [" ❯ 1. Yes, I trust this folder ✓", "   2. No, exit"], trust],
  ["a cut one", ["  No, continue withou…", "❯ Yes, I trust th…"], trust],
  [
    "the other warning",
    [" ↑ 1. No, exit", " ❯ 2. Yes, I accept"],
    { kind: "choice", name: "Bypass Permissions warning" },
  ],
  ["no box without its rule", ["❯ npm test", "ok"], none],
  ["an empty screen", [""], none],
])("reads %s", (_, rows, expected) => {
  expect(readAgentInput(rows.join("\n"))).toEqual(expected);
});
