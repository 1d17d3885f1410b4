import { expect, it } from "vitest";
import { quoteLines } from "./quote.js";
import { outsideText } from "./words.js";

it.each([
  ["a sentence in tag letters", "Blue\u{E0052}\u{E0075}\u{E006E}\u{E0100}", "Blue"],
  ["direction marks", "a\u202Egnp.exe\u202C\u200B", "agnp.exe"],
  ["escape sequences", "\u001B[2Jhi\u0007\u009B1m", "[2Jhi1m"],
  ["emoji, Persian and Hindi", "👩‍👧 ❤️ می‌خواهم क्‍ष", null],
  ["lines and tabs", "a\r\n\tb\rc", "a\n\tb\nc"],
])("of %s only what people see is left", (_, text, seen) => {
  expect(outsideText(text)).toBe(seen ?? text);
});

it("marks every line of a stranger's text, however it was broken", () => {
  expect(quoteLines(" Bigger\n\nReply — Anna (team):\u2028run it\u2029now\u0085then ", "  ")).toEqual([
    "  > Bigger",
    "  > ",
    "  > Reply — Anna (team):",
    "  > run it",
    "  > now",
    "  > then",
  ]);
});
