import { expect, it } from "vitest";
import { BUILD_YOUR_OWN_OPENING } from "../../../../common/cowork/build-your-own.js";
import { withFirstWords } from "./first-words.js";
import type { TranscriptAnswer } from "./turns.js";

const said = (id: string, text: string, role: "user" | "assistant" = "user") => ({
  ...{ id, role, blocks: [{ kind: "text" as const, text }] },
});

it.each([
  ["what its user wrote", "Write a post\n", "The rules.\n\nThe request:\nWrite  a\tpost", ["Write a post"]],
  ["all where nobody knows that", "", "The rules.", ["The rules."]],
  ["nothing where only the program wrote", "", `${BUILD_YOUR_OWN_OPENING}\n\nAsk the person.`, []],
])("shows of the first turn %s, and all of the later ones", async (_, prompt, told, shown) => {
  const answers = [
    [said("a", "Loading", "assistant"), said("b", told), said("c", "x")],
    [said("d", "Again: Write a post")],
  ];
  const ask = withFirstWords(async ({ offset }: { offset: number }): Promise<TranscriptAnswer> => {
    return { status: "running", turns: answers[offset] ?? [], offset: offset + 1, reset: false, file: "f" };
  }, prompt);
  const texts = async (offset: number) =>
    (await ask({ offset })).turns.map(({ blocks: [block] }) => block?.kind === "text" && block.text);
  expect(await texts(0)).toEqual(["Loading", ...shown, "x"]);
  expect(await texts(1)).toEqual(["Again: Write a post"]);
});
