/*
 * Writes a small project into a temporary folder for each case and compares the full list that
 * findUnused returns with the expected one. The base files give no findings, and a case replaces
 * or adds files to cause one. The folder is deleted after each case, so no file carries over.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, expect, it } from "vitest";
import { findUnused } from "./check-unused.mjs";

const root = mkdtempSync(join(tmpdir(), "unused-"));
afterEach(() => rmSync(root, { recursive: true, force: true }));

/**
 * Keeps the base project free of findings: it uses both a and ws, and its own .test.ts path needs
 * no importer.
 */
const USER = 'import { a } from "./a.js";\nimport ws from "ws";\na(ws);\n';

it.each([
  ["nothing where all is used", {}, []],
  [
    "a name that only a comment uses",
    { "common/a.ts": "export const a = 1;\n/* b\n */\nexport const b = 2;\n" },
    ['common/a.ts: nobody uses "b"'],
  ],
  ["a file that nobody imports", { "common/c.ts": "" }, ["common/c.ts: no other file names it"]],
  [
    "a package that nobody imports",
    { "package.json": '{"dependencies":{"ws":"1","zod":"1"}}' },
    ['package.json: nobody uses "zod"'],
  ],
  [
    "a package that is not declared",
    { "package.json": "{}" },
    ['common/use.test.ts: "ws" is not declared in package.json'],
  ],
  [
    "a literal that is spread into another one",
    { "common/a.ts": "\nexport const a = { ...{ b: 1 }, ...(c && { d }), ...{ [e]: 1 } };\n" },
    ["common/a.ts:2: write the fields of this literal where it is spread"],
  ],
])("names %s", (_, changed, expected) => {
  const files = {
    "package.json": '{"dependencies":{"ws":"1"}}',
    "common/a.ts": "export const a = 1;\n",
    "common/use.test.ts": USER,
    ...changed,
  };
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
  expect(findUnused(root)).toEqual(expected);
});
