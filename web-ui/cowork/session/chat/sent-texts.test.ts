/*
 * Checks how sent texts are matched with the turns of a conversation, and where texts without a
 * turn are inserted. Also checks which texts count as commands.
 */
import { expect, it } from "vitest";
import { isCommand } from "./agent-commands.js";
import { findUnreceived, type SentText, withTakenTexts } from "./sent-texts.js";
import type { Turn } from "./turns.js";

const turn = (id: string, text: string, role: Turn["role"] = "user"): Turn => ({
  id,
  role,
  blocks: [{ kind: "text", text }],
});
const sent = (text: string, after: string | null = "a"): SentText => ({ id: `sent ${text}`, text, after });

// For "several came as one", the turn reads "OneTwo" without spaces, which uses up the first two
// texts, so the search goes on with "Three". A text whose `after` names an unknown turn is
// dropped, not reported as open.
it.each<[string, SentText[], string[], string[]]>([
  ["nothing came", [sent("Yes")], [], ["Yes"]],
  ["it came, with other spaces", [sent("Yes,\n do it")], ["Yes, do  it"], []],
  ["another text came", [sent("Yes")], ["Yes, do it"], ["Yes"]],
  ["one of two equal ones came", [sent("Yes"), sent("Yes")], ["Yes"], ["Yes"]],
  ["both came", [sent("Yes"), sent("Yes")], ["Yes", "Yes"], []],
  ["several came as one", [sent("One"), sent("Two"), sent("Three")], ["One\nTwo"], ["Three"]],
  ["the second came", [sent("One"), sent("Two")], ["Two"], ["One"]],
  ["it belongs to a cleared conversation", [sent("Yes", "gone")], [], []],
])("finds the texts that the agent has not received: %s", (_, texts, later, open) => {
  // Turn "a" also says "Yes", but it must never count as the reply, because the search starts
  // behind the turn named by `after`.
  const turns = [turn("a", "Yes"), ...later.map((text, at) => turn(`later ${at}`, text))];
  expect(findUnreceived(texts, turns).map(({ text }) => text)).toEqual(open);
});

it("keeps the order of texts if a turn appeared late", () => {
  const turns = [turn("a", "Hi"), turn("b", "One"), turn("c", "Done", "assistant")];
  // Both texts were sent after "a". "One" matches "b", so "Two" moves behind "b" and can't end up
  // above it.
  expect(findUnreceived([sent("One"), sent("Two")], turns)).toMatchObject([{ text: "Two", after: "b" }]);
});

it("shows texts that were received during the work where they were sent", () => {
  const turns = [turn("a", "Go"), turn("b", "Working", "assistant"), turn("c", "Done", "assistant")];
  const taken = [sent("First", null), sent("Faster", "b")];
  // A null `after` puts the text before the first turn, and inserted turns take over the id of
  // their text.
  expect(withTakenTexts(turns, taken).map(({ id }) => id)).toEqual([
    "sent First",
    "a",
    "b",
    "sent Faster",
    "c",
  ]);
});

it("distinguishes commands from paths and sentences", () => {
  const texts = [
    "/clear",
    "/model opus",
    "/my:skill a b",
    "/tmp/a.txt is it",
    "/clear\nand go on",
    "Use /clear",
  ];
  expect(texts.filter(isCommand)).toEqual(texts.slice(0, 3));
});
