/*
 * Checks that a question whose call fails returns to the text field, ahead of anything typed while
 * it was under way.
 */
import { afterEach, expect, it, vi } from "vitest";
import { queryClient } from "../../../kit/rpc.js";
import { answerCalls } from "../../../shell/page-server.fixture.js";
import { keepUnsentText, unsentText } from "../../../shell/unsent-text.js";
import { ask, chatKey } from "./questions.js";

afterEach(() => {
  queryClient.clear();
  vi.unstubAllGlobals();
});

it.each([
  ["alone", "", "Why?"],
  ["before what is typed by then", "And how?", "Why?\n\nAnd how?"],
])("puts an unanswered question back into the field, %s", async (_, typed, expected) => {
  const chat = { sessionId: "s1", childId: "c1" };
  const textKey = chatKey(chat);
  answerCalls({
    "focus.childQuery": () => {
      // Runs in the middle of `ask`, so this text plays the part of what the user types while
      // waiting.
      keepUnsentText(textKey, typed);
      throw new Error("Gone");
    },
  });
  keepUnsentText(textKey, "Why?");
  await ask(chat, "Why?");
  expect(unsentText(textKey)).toBe(expected);
});
