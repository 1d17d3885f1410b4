/*
 * Checks `readFrontMatter` in two tables. The first holds input that it can split into keys, or
 * that has nothing to report; the second holds YAML that it must not interpret, where the whole
 * front matter has to be reported.
 */
import { describe, expect, it } from "vitest";
import { readFrontMatter, WHOLE_FRONT_MATTER } from "./front-matter.js";

const KEYS = ["hooks", "allowed-tools"];
/**
 * The last line looks like a listed key but stands after the closing fence, so a reader that ran
 * past the fence would fail these cases.
 */
const file = (...lines: string[]) => ["---", ...lines, "---", "hooks: in the text"].join("\n");

describe("readFrontMatter", () => {
  // The stars in `Bash(git add:*), Bash(npm *)` must not count as aliases, since neither stands
  // where a value can begin.
  it.each([
    [
      "a plain key",
      file("name: a", "allowed-tools: Bash(git add:*), Bash(npm *)", "model: x"),
      ["allowed-tools=Bash(git add:*), Bash(npm *)"],
    ],
    [
      "a quoted key and a blank before the colon",
      file(`"hooks" : x`, `'allowed-tools': y`),
      ["hooks=x", "allowed-tools=y"],
    ],
    [
      "lines that belong to a key",
      file("hooks:", "  Stop:", "", "  - a", "# end", "name: b"),
      ["hooks=Stop:\n\n  - a"],
    ],
    [
      "a list at the key's own depth",
      file("allowed-tools:", "- Read", "- Bash"),
      ["allowed-tools=- Read\n- Bash"],
    ],
    [
      "CRLF and a byte-order mark",
      `\uFEFF${file("allowed-tools: Read").replaceAll("\n", "\r\n")}`,
      ["allowed-tools=Read"],
    ],
    ["no listed key", file("name: hooks", "description: |", "  hooks: none"), []],
    ["an empty key", file("hooks:", "# nothing", "name: x"), []],
    ["no closing line", "---\nhooks: x\n", []],
    ["no front matter", "hooks: x\n---\n", []],
  ])("reads %s", (_, text, expected) => {
    expect(readFrontMatter(text, KEYS).map(({ key, text }) => `${key}=${text}`)).toEqual(expected);
  });

  it.each([
    ["a mapping in braces", ["{hooks: {Stop: x}}"]],
    ["an explicit key", ["? hooks", ": x"]],
    ["a name with escapes", ['"ho\\u006fks": x']],
    ["indented lines only", ["  hooks: x"]],
    ["a tag before the name", ["!!str hooks: x"]],
    ["a merged mapping", ["base: &b {hooks: x}", "<<: *b"]],
    ["an alias", ["base: &b x", "hooks: *b"]],
    ["an alias in a list", ["base: &b x", "allowed-tools: [Read, *b]"]],
    ["an alias further down", ["base: &b x", "hooks:", "  Stop:", "    - *b"]],
    ["a lone carriage return as line end", ["name: x\r? hooks\r: y"]],
  ])("reports everything for %s", (_, lines) => {
    // Takes the last entry because listed keys come first: `hooks: *b` gives an entry for `hooks`,
    // then the whole front matter.
    const last = readFrontMatter(file(...lines), KEYS).at(-1);
    // A lone carriage return also ends a line, so the expected text has line feeds in its place.
    expect(last).toEqual({ key: WHOLE_FRONT_MATTER, text: lines.join("\n").replaceAll("\r", "\n") });
  });
});
