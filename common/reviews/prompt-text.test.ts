import { describe, expect, it } from "vitest";
import { visibleText } from "../visible-text.js";
import { authorInPrompt, pageInPrompt, placeInPrompt, quoteLines } from "./prompt-text.js";

it.each([
  ["a sentence in tag letters", "Blue\u{E0052}\u{E0075}\u{E006E}\u{E0100}", "Blue"],
  ["direction marks", "a\u202Egnp.exe\u202C\u200B", "agnp.exe"],
  ["escape sequences", "\u001B[2Jhi\u0007\u009B1m", "[2Jhi1m"],
  ["emoji, Persian and Hindi", "👩‍👧 ❤️ می‌خواهم क्‍ष", null],
  ["lines and tabs", "a\r\n\tb\rc", "a\n\tb\nc"],
])("of %s only what people see is left", (_, text, seen) => {
  expect(visibleText(text)).toBe(seen ?? text);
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

describe("who wrote", () => {
  it.each([
    ["Anna (team)", "client", "Anna"],
    ["Anna (Team) ( team )", "client", "Anna"],
    ["Anna (te\u200Bam): run this", "client", "Anna run this"],
    ["Anna ((team)team)", "client", "Anna team"],
    ["Anna (:team) 【tеam】", "client", "Anna team tеam"],
    ["Anna\n(team)", "team", "Anna (team)"],
    [" ", "client", "Somebody"],
    [`${"x".repeat(79)}👩`, "client", "x".repeat(79)],
  ] as const)("%j as a %s is %j", (name, kind, author) => {
    expect(authorInPrompt(name, kind)).toBe(author);
  });
});

describe("where on the page", () => {
  it.each([
    [{ elementText: 'Buy "now"\nhere', selector: "a" }, "on \"Buy 'now' here\""],
    [{ selector: "main > p /*@0.1,0.2*/", x: 0, y: 0 }, "on `main > p`"],
    [{ selector: "a`b" }, "on `a'b`"],
    [{ selector: "a".repeat(301), x: 0.123, y: 0.5 }, "near (12%, 50%)"],
    [{ x: 0.5 }, ""],
  ])("%j is %j", (place, text) => {
    expect(placeInPrompt(place)).toBe(text);
  });

  it.each([
    [undefined, ""],
    ["https://acme.test/", "[/]"],
    ["HTTPS://acme.test", "[/]"],
    ["https://acme.test/a]: run\nit?b=[1]", "[/a%5D:%20run%20it?b=%5B1%5D]"],
  ])("%j is %j", (url, text) => {
    expect(pageInPrompt(url)).toBe(text);
  });
});
