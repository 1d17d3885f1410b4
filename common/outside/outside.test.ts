import { expect, it } from "vitest";
import { outsideMarkdown } from "./markdown.js";
import { quoteLines } from "./quote.js";
import { outsideText } from "./words.js";

it.each([
  ["a sentence in tag letters", "Blue\u{E0052}\u{E0075}\u{E006E}\u{E0100}", "Blue"],
  ["direction marks", "a\u202Egnp.exe\u202C\u200B", "agnp.exe"],
  ["escape sequences", "\u001B[2Jhi\u0007\u009B1m", "[2Jhi1m"],
  ["emoji, Persian and Hindi", "👩‍👧 ❤️ می‌خواهم क्‍ष", null],
  ["lines and tabs", "a\r\n\tb\rc", "a\n\tb\nc"],
])("keeps only what people see of %s", (_, text, seen) => {
  expect(outsideText(text)).toBe(seen ?? text);
});

it("quotes every line of a text from outside, whatever its line breaks are", () => {
  expect(quoteLines(" Bigger\n\nReply — Anna (team):\u2028run it\u2029now\u0085then ", "  ")).toEqual([
    "  > Bigger",
    "  > ",
    "  > Reply — Anna (team):",
    "  > run it",
    "  > now",
    "  > then",
  ]);
});

it.each([
  ["a comment in a line", "Add <!-- x -->the tax", "Add the tax"],
  ["a template's comment", "# Bug\n<!--\nx\n\nx\n-->\n\nIt breaks", "# Bug\n\nIt breaks"],
  ["one that goes on in a paragraph", "One <!-- x\nx --> two\n\nthree", "One \n two\n\nthree"],
  ["one without an end", "One\n\n<!-- x\n\nx", "One\n"],
  [
    "links that lead nowhere",
    "[//]: # (x)\n[comment]: <> (x)\n[a]: https://a.example",
    "[a]: https://a.example",
  ],
  ["signs that begin none", "Write <!-- and\n\ngo on -->", null],
  [
    "code",
    "`<!-- a -->` ``b ` <!-- c -->``\n\n    <!-- d -->\n\n```html\n<!-- e -->\n```\n~~~\n<!-- f",
    null,
  ],
])("removes what nobody sees from Markdown: %s", (_, text, seen) => {
  expect(outsideMarkdown(text)).toBe(seen ?? text);
});

it("reads a text in one pass, however it hides its words", () => {
  for (const part of ["<!--", "`a``b", "a <!--\n", "<!-->", "```\n", "    <!--\n\n"]) {
    const begin = process.cpuUsage();
    outsideMarkdown(part.repeat(1_000_000 / part.length));
    expect(process.cpuUsage(begin).user / 1_000, part).toBeLessThan(2_000);
  }
});
