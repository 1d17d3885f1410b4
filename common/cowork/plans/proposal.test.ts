import { expect, it } from "vitest";
import { readProposal, unpolishedWording, wordingOf } from "./proposal.js";

const proposal = (overview: string, approach = "") =>
  readProposal({ overview: { narrative: overview }, creative: { approach } }) ?? expect.fail();

it.each([
  ["nothing after other facts or blanks", proposal("two for one "), null],
  ["nothing of a text that was taken away", proposal(""), null],
  ["a text that was written again", proposal("three for one", "Bright"), "former"],
  ["a text that came later", proposal("two for one", "Bright"), "added"],
])("asks to polish %s again", (_, draft, expected) => {
  expect(unpolishedWording(draft, wordingOf(proposal("two for one")))).toBe(expected);
  // Older versions didn't store which texts were polished, so there is nothing to compare the draft with.
  expect(unpolishedWording(draft, undefined)).toBeNull();
});
