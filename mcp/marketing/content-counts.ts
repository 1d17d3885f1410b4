/*
 * Counts words as runs of characters without whitespace, and counts a keyword regardless of case.
 * The keyword is trimmed for the search but returned as it was given.
 */
import { z } from "zod";
import { marketingTool } from "./marketing-tool.js";

export const contentCounts = marketingTool({
  name: "content_counts",
  description:
    "Count the words in a text and, when a keyword is given, how many times the keyword appears as a whole word.",
  input: z.object({ text: z.string().max(1_000_000), keyword: z.string().max(200).optional() }),
  run({ text, keyword }) {
    const words = text.match(/\S+/g)?.length ?? 0;
    return keyword === undefined
      ? { words }
      : { words, keyword, keywordCount: countOf(keyword.trim(), text) };
  },
});

function countOf(keyword: string, text: string): number {
  // An empty pattern would match between characters, so a blank keyword counts as 0.
  if (!keyword) return 0;
  // Escaped, so that "a.b" doesn't find "axb".
  const literal = keyword.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
  return text.match(new RegExp(`(?<![A-Za-z0-9_])${literal}(?![A-Za-z0-9_])`, "gi"))?.length ?? 0;
}
