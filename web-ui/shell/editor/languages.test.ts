/*
 * The first table checks which language `detectLanguage` picks for a path and a text, and which
 * clue decided it. The second runs the three modes from `modes` on short texts without an editor.
 * For that, `tokensOf` parses the text and lists each highlighted piece with a class from `names`.
 */
import { StreamLanguage } from "@codemirror/language";

import { highlightTree, tags as t, tagHighlighter } from "@lezer/highlight";
import { describe, expect, it } from "vitest";
import { detectLanguage } from "./languages.js";
import { ignoreFile } from "./modes/ignore-file.js";
import { makefile } from "./modes/makefile.js";
import { nasm } from "./modes/nasm.js";

// In the row for "composer.lock" the content is JSON too, but the expected source shows that the
// file name decides first. The last row has an opening bracket without valid JSON behind it, which
// isn't enough.
it.each([
  ["a/Justfile", "", "Makefile", "filename"],
  [".dockerignore", "", "Ignore", "filename"],
  ["composer.lock", "{}", "JSON", "filename"],
  ["boot.S", "", "Gas", "filename"],
  [".env.local", "", "Properties files", "filename"],
  ["src/main.ts", "", "TypeScript", "filename"],
  ["run", "#!/usr/bin/env python3.12\n", "Python", "shebang"],
  ["run", "#!/bin/sh", "Shell", "shebang"],
  ["index", "  <?php echo 1;", "PHP", "content"],
  ["data", " [1]", "JSON", "content"],
  ["data", "[1", null, "none"],
])("detects %s (%j) as %s by its %s", (path, text, name, source) => {
  expect(detectLanguage(path, text)).toEqual({ name, source });
});

/**
 * Maps highlighting tags to short words that the expected lists can use. A piece of text whose tag
 * has no entry here doesn't appear in the result, so plain words are missing from the lists below.
 */
const names = tagHighlighter([
  { tag: t.comment, class: "comment" },
  { tag: t.keyword, class: "keyword" },
  { tag: t.operator, class: "operator" },
  { tag: t.atom, class: "atom" },
  { tag: t.number, class: "number" },
  { tag: t.meta, class: "meta" },
  { tag: t.labelName, class: "label" },
  { tag: t.definition(t.variableName), class: "def" },
  { tag: t.special(t.variableName), class: "variable" },
  { tag: t.invalid, class: "invalid" },
]);

function tokensOf(parser: StreamLanguage<unknown>["parser"], text: string): string[] {
  const tokens: string[] = [];
  // The callback runs in the order of the text, so the lists check the order of the tokens too.
  highlightTree(parser.parse(text), names, (from, to, name) => {
    tokens.push(`${name} ${text.slice(from, to)}`);
  });
  return tokens;
}

const { parser: make } = StreamLanguage.define(makefile);
const { parser: assembly } = StreamLanguage.define(nasm);
const { parser: ignore } = StreamLanguage.define(ignoreFile);

describe("Plenara's own languages", () => {
  // The call in a call must stay one token up to its outer closing parenthesis. "invalid   " is
  // the class, a separating space and the two blanks that stand where a recipe needs a tab. In the
  // patterns, the escaped "#" must not start a comment.
  it.each([
    ["a call in a call", make, "A ?= $(call x,$(b)) c", ["def A", "operator ?=", "variable $(call x,$(b))"]],
    ["a rule", make, "all: build\n\tmake\n  oops", ["label all", "operator :", "invalid   "]],
    ["a special target", make, ".PHONY: all", ["atom .PHONY", "operator :"]],
    [
      "an instruction behind a label",
      assembly,
      "loop: mov eax, [rbx+4]",
      [
        ...["label loop", "operator :", "keyword mov", "variable eax", "operator ,", "operator ["],
        ...["variable rbx", "operator +", "number 4", "operator ]"],
      ],
    ],
    ["data", assembly, "db 0x1F ; all", ["meta db", "number 0x1F", "comment ; all"]],
    ["patterns", ignore, "!*.js\n\\#no\n# yes", ["keyword !", "operator *", "comment # yes"]],
  ] as const)("highlights %s", (_, parser, text, tokens) => {
    expect(tokensOf(parser, text)).toEqual(tokens);
  });
});
