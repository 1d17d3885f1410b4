/*
 * Checks whether `HandTyping` knows, after a series of typed pieces, that some text hasn't been
 * sent yet.
 */
import { expect, it } from "vitest";
import { HandTyping } from "./hand-typing.js";

const paste = (text: string) => `\u001b[200~${text}\u001b[201~`;

it.each<[string, string[], boolean]>([
  ["nothing", [], false],
  ["letters", ["a", "b"], true],
  ["letters and Enter", ["a", "\r"], false],
  ["a pasted text with its own line breaks", [paste("one\rtwo\r")], true],
  ["a paste that comes in two pieces", ["\u001b[200~one\r", "two\r\u001b[201~"], true],
  ["a paste and Enter", [`${paste("one")}\r`], false],
  ["a line break with Shift", ["a", "\u001b\r"], true],
  ["a line break behind a backslash", ["a\\", "\r"], true],
  ["arrows and Escape", ["\u001b[A", "\u001b"], false],
  ["words behind an Enter", ["a\rb"], true],
])("knows after %s whether there is unsent text", (_, typed, isUnsent) => {
  const hand = new HandTyping({ isKnown: true });
  // One follower takes all pieces in order, because a paste or a backslash in one piece changes
  // what Enter means in the next.
  for (const text of typed) hand.take(text, false);
  expect(hand.isUnsent).toBe(isUnsent);
});

it("ignores an Enter that answers a question, and assumes unsent text after another server", () => {
  const hand = new HandTyping({ isKnown: false });
  expect(hand.isUnsent).toBe(true);
  // The count starts at 1 with 0 sent. An answering Enter leaves that as it is, and only the next
  // one marks it as sent.
  hand.take("\r", true);
  expect(hand.isUnsent).toBe(true);
  hand.take("\r", false);
  expect(hand.isUnsent).toBe(false);
});
