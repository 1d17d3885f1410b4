/*
 * Checks the functions that find, skip or remove escape sequences in terminal output. Output
 * arrives in pieces that can end anywhere, so several cases cut a sequence in the middle. The last
 * test also limits the processor time for hostile-looking input.
 */
import { describe, expect, it } from "vitest";
import { cpuTime } from "../../../test/bench/cpu-time.js";
import { hasVisibleText, plainText, SequenceFollower, withoutClipboardWrites } from "./escape-sequences.js";

it.each([
  ["words", "\x1b[31mab", true],
  ["moves and colours", "\x1b[2;3H\x1b[38;5;1m\x1b[?25l\x1b(B\x1b=\x1b7", false],
  ["a title", "\x1b]0;words\x07\x1b]2;words\x1b\\", false],
  ["blanks and line breaks", " \r\n\t", false],
  ["a sequence that ends later", "\x1b[38;5", false],
  ["words behind a title", "\x1b]0;t\x07a", true],
])("hasVisibleText: %s", (_, chunk, expected) => {
  expect(hasVisibleText(chunk)).toBe(expected);
});

describe("SequenceFollower", () => {
  it.each([
    ["a colour", "ab\x1b[38;5;12mcd", 2, 12],
    ["a title", "ab\x1b]0;name\x07cd", 2, 11],
    ["a string with its long end", "\x1bP1$q\x1b\\", 0, 7],
    ["a character set", "a\x1b(Bb", 1, 4],
  ])("knows where %s ends, wherever the text is split", (_, text, start, end) => {
    // Tries each cut between two characters, including the one inside the two-character end
    // `\x1b\\`. A cut exactly at `start` or `end` leaves no sequence open.
    for (let cut = 1; cut < text.length; cut += 1) {
      const follower = new SequenceFollower();
      const isInside = cut > start && cut < end;
      expect(follower.follow(text.slice(0, cut)) > 0).toBe(isInside);
      expect(follower.follow(text.slice(cut))).toBe(0);
    }
  });

  it("counts all characters of a string that arrives in many pieces", () => {
    const follower = new SequenceFollower();
    // The follower keeps only the first two characters of the string, so the total must come from
    // its counter: 7, then 7 + 4 = 11, then 15.
    expect(["a\x1b]52;c;", "AAAA", "BBBB", "\x07b"].map((chunk) => follower.follow(chunk))).toEqual([
      7, 11, 15, 0,
    ]);
  });
});

it("plainText keeps text, tabs and line feeds", () => {
  expect(plainText("\x1b[1mbold\x1b(B\x1b[m\ttab\r\n\x07\x1b]0;t\x1b\\end")).toBe("bold\ttab\nend");
});

it("withoutClipboardWrites removes nothing else", () => {
  expect(withoutClipboardWrites("a\x1b]52;c;QQ==\x07b\x1b]52;c;QQ==\x1b\\c\x1b]0;t\x07")).toBe(
    "abc\x1b]0;t\x07",
  );
  expect(withoutClipboardWrites("a\x1b]52;c;QQ==\x1b[mb")).toBe("a\x1b[mb");
  // A program may print this, and it must not block the server.
  const start = cpuTime();
  // None of these commands has an end, so each match must stop at the next escape character
  // instead of searching the rest.
  expect(withoutClipboardWrites("\x1b]52;".repeat(200_000))).toBe("");
  expect(cpuTime() - start).toBeLessThan(2_000);
});
