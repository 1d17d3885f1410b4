/*
 * Checks that a prompt is recognised although the terminal shows its emoji, accents or spacing
 * differently, and that an empty box counts neither as arrived nor as filled.
 */
import { expect, it } from "vitest";
import { PromptInBox } from "./prompt-in-box.js";

it.each([
  ["a family that tmux draws with one more", "The family 👨‍👩‍👧 here", "The family 👨‍👨‍👩‍👧 here"],
  ["a picture taken apart", "Ask 👩🏽‍💻", "Ask 👩 🏽 💻"],
  ["an accent of its own, on two lines", "Cafe\u0301 at noon", "Cafe\u0301 at  noon"],
])("recognises %s", (_, prompt, shown) => {
  const inBox = new PromptInBox(prompt);
  expect([inBox.hasArrived(shown), inBox.isStillIn(shown), inBox.fills(shown)]).toEqual([true, true, true]);
  expect([inBox.hasArrived(""), inBox.fills("")]).toEqual([false, false]);
});
