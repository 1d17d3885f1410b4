/*
 * Checks which words are shown once a transcript request is wrapped by `withFirstWords`. Each test
 * wraps a fake request that returns fixed turns, then compares the text of the first block of
 * every turn that comes back.
 */
import { expect, it } from "vitest";
import { BUILD_YOUR_OWN_OPENING } from "../../../../common/cowork/build-your-own.js";
import { designRevisionPrompt, QUOTE_RULE } from "../../../../common/reviews/prompt-text.js";
import { withFirstWords } from "./first-words.js";
import type { TranscriptAnswer } from "./turns.js";

const said = (id: string, text: string, role: "user" | "assistant" = "user") => ({
  ...{ id, role, blocks: [{ kind: "text" as const, text }] },
});

const comment = 'Comment — Anna on "Opening hours":\n> Larger, please';
const review = designRevisionPrompt(1, `${QUOTE_RULE}\n\n${comment}`);

// In the first row both texts are compared without spaces: the received one ends with
// "Writeapost", so the trimmed prompt is shown. The last row has an opening too, but the comments
// found in the turn win over it.
it.each<[string, string, string, string[], opening?: string]>([
  ["what its user wrote", "Write a post\n", "The rules.\n\nThe request:\nWrite  a\tpost", ["Write a post"]],
  ["all where nobody knows that", "", "The rules.", ["The rules."]],
  ["nothing where only the program wrote", "", `${BUILD_YOUR_OWN_OPENING}\n\nAsk the person.`, []],
  ["a design's brief", "", "Design a site.", ["Bakery"], "Bakery"],
  ["a client's comments on a design", "", `Rules.\n${review}`, [comment], "Bakery"],
])("shows, for the first turn, %s, and later turns in full", async (_, prompt, received, shown, opening) => {
  // The first user turn comes second, after an assistant turn, so a wrapper that simply took
  // `turns[0]` would fail.
  const answers = [
    [said("a", "Loading", "assistant"), said("b", received), said("c", "x")],
    [said("d", "Again: Write a post")],
  ];
  const ask = withFirstWords(
    async ({ offset }: { offset: number }): Promise<TranscriptAnswer> => {
      return { status: "running", turns: answers[offset] ?? [], offset: offset + 1, reset: false, file: "f" };
    },
    prompt,
    opening,
  );
  const texts = async (offset: number) =>
    (await ask({ offset })).turns.map(({ blocks: [block] }) => block?.kind === "text" && block.text);
  expect(await texts(0)).toEqual(["Loading", ...shown, "x"]);
  // Must be asked after offset 0, because the wrapper remembers that the first user turn has
  // passed. Otherwise this turn, which also ends with the prompt, would be cut to "Write a post".
  expect(await texts(1)).toEqual(["Again: Write a post"]);
});

it("shows only the client's comments if a later prompt asks a design's agent for changes", async () => {
  const pasted = `${QUOTE_RULE}\n\nMine`;
  const turns = [
    said("a", "Design a site."),
    said("b", review),
    said("c", pasted),
    said("d", review, "assistant"),
  ];
  const ask = withFirstWords(
    async (): Promise<TranscriptAnswer> => ({ status: "running", turns, offset: 1, reset: false, file: "f" }),
    "",
    "Bakery",
  );
  const shown = (await ask({ offset: 0 })).turns.map(
    ({ blocks: [block] }) => block?.kind === "text" && block.text,
  );
  // The pasted rule alone doesn't make a turn a request for changes, and the assistant's turn
  // keeps its full text although it equals the user's.
  expect(shown).toEqual(["Bakery", comment, pasted, review]);
});
