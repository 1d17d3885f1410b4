import { expect, it } from "vitest";
import { withFirstWords } from "./first-words.js";
import type { TranscriptAnswer } from "./turns.js";

const said = (id: string, text: string, role: "user" | "assistant" = "user") => ({
  ...{ id, role, blocks: [{ kind: "text" as const, text }] },
});

it("shows of the first turn what its user wrote, and all of the later ones", async () => {
  const answers = [
    [
      said("a", "Loading", "assistant"),
      said("b", "The rules.\n\nThe request:\nWrite  a\tpost"),
      said("c", "x"),
    ],
    [said("d", "Again: Write a post")],
  ];
  const ask = withFirstWords(async ({ offset }: { offset: number }): Promise<TranscriptAnswer> => {
    return { status: "running", turns: answers[offset] ?? [], offset: offset + 1, reset: false, file: "f" };
  }, "Write a post\n");
  const texts = async (offset: number) =>
    (await ask({ offset })).turns.map(({ blocks: [block] }) => block?.kind === "text" && block.text);
  expect(await texts(0)).toEqual(["Loading", "Write a post", "x"]);
  expect(await texts(1)).toEqual(["Again: Write a post"]);
});
