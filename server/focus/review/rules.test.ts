/*
 * Tests the text rules behind review comments on plain strings, without a session or files. They
 * cover finding commented lines again, replacing them with a suggestion, reading a reviewer's
 * reply and writing the message for the agent. Most tests on lines create a comment from one
 * version of a text and then use it on another.
 */
import { describe, expect, it } from "vitest";
import { cpuTime } from "../../../test/bench/cpu-time.js";
import { type Anchored, anchorText, applySuggestionText, hashOfLines, linesOf, reanchor } from "./anchors.js";
import { reviewFeedbackText } from "./feedback.js";
import { parseReviewFindings } from "./findings.js";

const numbered = (count: number) => Array.from({ length: count }, (_, at) => `line ${at + 1}`);

/** Creates a comment on some lines of a text. */
function commentOn(lines: readonly string[], startLine: number, endLine = startLine): Anchored {
  // Sets the same anchor and hash that addComment stores, so the tests work with realistic
  // comments.
  const range = { startLine, endLine };
  const linesHash: string | undefined = hashOfLines(lines, range);
  return { ...range, anchor: anchorText(lines, startLine, endLine), linesHash };
}

describe("a comment's lines", () => {
  const lines = numbered(30);

  it.each<[string, string[], [number, number] | null]>([
    ["moved down", [...numbered(5).map((line) => `new ${line}`), ...lines], [15, 17]],
    ["deleted", [...lines.slice(0, 9), ...lines.slice(12)], null],
    ["there twice, where the nearer ones are above", [...lines.slice(9, 12), ...lines.slice(12)], [1, 3]],
  ])("are found if they are %s", (_, now, expected) => {
    const range = reanchor(now, commentOn(lines, 10, 12));
    expect(range && [range.startLine, range.endLine]).toEqual(expected);
  });

  it("are the nearest match, or the upper one of two equally near matches", () => {
    const at = (...lines: number[]) => numbered(20).map((line, at) => (lines.includes(at + 1) ? "x" : line));
    const comment = { startLine: 9, endLine: 9, anchor: "x" };
    expect(reanchor(at(3, 17), comment)?.startLine).toBe(3);
    expect(reanchor(at(5, 13), comment)?.startLine).toBe(5);
  });

  it("are found by their beginning if they are long", () => {
    const long = "x".repeat(5_000);
    const comment = commentOn([long, "y"], 1);
    expect(comment.anchor).toHaveLength(2_048);
    // The line has changed after its 5,000th character, beyond the anchor's 2,048, so it is still
    // found. Finding lines goes by the anchor and doesn't compare the hash.
    expect(reanchor(["", `${long}!`], comment)?.startLine).toBe(2);
    // Ten lines of 100 characters and twenty of 200 make 5,029 with their line breaks, far more
    // than an anchor may hold.
    const many = commentOn(
      [...Array(30)].map((_, at) => `${at}`.repeat(100)),
      1,
      30,
    );
    expect(many.anchor.length).toBeLessThanOrEqual(2_048);
    expect(many.anchor.endsWith("12".repeat(50))).toBe(false);
  });
});

describe("a suggestion", () => {
  // Finds the lines first and then replaces them, in the same order as suggestedText does. If they
  // aren't found, the old range is used.
  const apply = (now: string[], comment: Anchored, suggestion = "new\n") =>
    applySuggestionText(now.join("\n"), {
      ...comment,
      ...(reanchor(now, comment) ?? {}),
      suggestion,
    });

  it("replaces only the commented lines", () => {
    const lines = numbered(4);
    expect(apply(["top", ...lines], commentOn(lines, 2, 3), "a\r\nb\n")).toBe("top\nline 1\na\nb\nline 4");
  });

  it("replaces nothing if a line has changed that isn't part of the anchor", () => {
    // Each line has just over 100 characters, so only the first 19 whole lines fit into the
    // anchor, although the comment covers 35.
    const lines = [...Array(40)].map((_, at) => `${at} ${"x".repeat(100)}`);
    const comment = commentOn(lines, 1, 35);
    const now = lines.toSpliced(30, 0, "inserted", "too");
    expect(apply(lines, comment)).toBe(["new", ...lines.slice(35)].join("\n"));
    expect(apply(now, comment)).toBeNull();
    // Comments from earlier versions have no hash.
    expect(apply(lines, { ...comment, linesHash: undefined })).toBeNull();
    // Three lines fit completely into the anchor, so a match proves that they are unchanged even
    // without a hash.
    expect(apply(lines, { ...commentOn(lines, 1, 3), linesHash: undefined })).not.toBeNull();
  });
});

describe("a reviewer's reply", () => {
  const finding = { path: "a.ts", quote: "x", comment: "Wrong." };
  const list = JSON.stringify([finding]);

  // The brackets in the prose, even the valid empty list, must not be taken for the answer. An
  // empty list alone is a proper reply with no findings, not an error.
  it.each<[string, string, number]>([
    ["a list", list, 1],
    ["a list in a fence", `Here:\n\`\`\`json\n${list}\n\`\`\`\nThat's all [1].`, 1],
    ["a list in prose that speaks of others", `I looked at items[0] and \`[]\`. So: ${list} [end]`, 1],
    ["a fence in the list", JSON.stringify([{ ...finding, suggestion: "```\n[x]\n```" }]), 1],
    ["an empty list", "Nothing to fix.\n[]", 0],
  ])("is parsed if it contains %s", (_, reply, count) => {
    expect(parseReviewFindings(reply).findings).toHaveLength(count);
  });

  it.each([
    ["prose", "items[0] is fine, and so is `const a = [];`."],
    ["a list that was cut off", list.slice(0, -3)],
    ["much code", 'call([{ a: 1 }, { "b": [2] }]);\n'.repeat(3_000)],
  ])("is refused if it is %s", (_, reply) => {
    // The long reply has 6,000 opening brackets. Parsing the rest of the text anew from each of
    // them would take too long, and the time limit catches that.
    const start = cpuTime();
    expect(() => parseReviewFindings(reply)).toThrow("The reviewer's reply held no JSON list of findings");
    expect(cpuTime() - start).toBeLessThan(500);
  });

  it("is limited to its first twenty valid findings", () => {
    const odd = [5, { ...finding, quote: " " }, { ...finding, suggestion: 1 }];
    const reply = JSON.stringify([...odd, ...Array(25).fill(finding)]);
    const { findings, skipped } = parseReviewFindings(reply);
    // Three entries are invalid: a number, a blank quote and a suggestion that isn't a string. Of
    // the 25 valid ones 5 are over the limit, so 8 are skipped.
    expect([findings.length, skipped]).toEqual([20, 8]);
  });
});

it("tells the agent which lines each comment is about", () => {
  const range = { path: "src/a.PY", startLine: 3, endLine: 3 };
  const comments = [
    { ...range, body: " Why?\n\nTell. " },
    { ...range, endLine: 5, body: "", suggestion: "a\n````\n" },
  ];
  // The fence has five backticks because the suggestion contains four, which would otherwise close
  // it early. The language is found despite the uppercase file extension, and an empty body leaves
  // no gap.
  expect(reviewFeedbackText(comments)).toBe(
    `Review of your changes (2 comments):

1. src/a.PY:3
   Why?

   Tell.

2. src/a.PY:3-5
   Replace these lines with:
   \`\`\`\`\`python
   a
   \`\`\`\`
   \`\`\`\`\``,
  );
  // All three kinds of line break separate lines, and a final one leaves an empty last line. Line
  // numbers and anchors both build on this split.
  expect(linesOf("a\r\nb\rc\n")).toEqual(["a", "b", "c", ""]);
});
