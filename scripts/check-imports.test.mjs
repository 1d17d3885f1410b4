/*
 * Checks the import rules by writing a single source file into a temporary folder and running
 * `findWrongImports` on it. The first table holds imports that must be reported, the second those
 * that must pass. The imported files don't exist, because the rules look only at paths. The rooms
 * come from the real `rooms.mjs`, so moving a room there can change what these cases should
 * expect.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, describe, expect, it } from "vitest";
import { findWrongImports } from "./check-imports.mjs";

const root = mkdtempSync(join(tmpdir(), "imports-"));
// Without this, the file of one case would still be found in the next. `wrongImportsOf` creates
// the folder again when it needs it.
afterEach(() => rmSync(root, { recursive: true, force: true }));

function wrongImportsOf(file, text) {
  mkdirSync(dirname(join(root, file)), { recursive: true });
  writeFileSync(join(root, file), text);
  return findWrongImports(root);
}

describe("findWrongImports", () => {
  it.each([
    ["a store that uses a router", "server/store/a.ts", 'import { b } from "../api/b.js";'],
    ["git that merges cards", "server/agents/git/a.ts", 'import { b } from "../merging/b.js";'],
    ["an import over several lines", "common/a.ts", 'import {\n  b,\n} from "../server/lib/b.js";'],
    ["a module loaded on demand", "server/store/a.ts", 'const b = await import("../agents/b.js");'],
    ["something passed on", "server/lib/a.ts", 'export * from "../store/b.js";'],
    ["a type from the right", "server/lib/a.ts", 'import type { B } from "../store/b.js";'],
    [
      "a way past the doors of cards",
      "server/api/a.ts",
      'import { wholeBoard } from "../store/board/whole-board.js";',
    ],
    ["neighbours", "web-ui/board/a.tsx", 'import { b } from "../card/b.js";'],
    ["code of the server in the page", "web-ui/kit/a.ts", 'import { b } from "../../server/lib/b.js";'],
    ["the frame's own files in a screen", "web-ui/card/a.ts", 'import { b } from "../shell/app-root/b.js";'],
    ["an MCP server loaded at the start", "cli/a.ts", 'import { b } from "../mcp/b.js";'],
  ])("names %s", (_, file, text) => {
    // An import is reported at the line where it ends, which is the last line of the text here: 3
    // for the import over several lines, otherwise 1. The array also demands exactly one finding.
    const line = text.split("\n").length;
    expect(wrongImportsOf(file, text)).toEqual([expect.stringMatching(`^${file}:${line}: .+ — .+`)]);
  });

  it.each([
    ["imports to the left", "server/api/a.ts", 'import { b } from "../store/b.js";'],
    ["types of the server in the page", "web-ui/kit/a.ts", 'import type { B } from "../../server/lib/b.js";'],
    ["an MCP server that a command loads", "cli/a.ts", 'const b = () => import("../mcp/b.js");'],
    ["a comment", "common/a.ts", '// import { b } from "../server/lib/b.js";'],
    ["tests", "common/a.test.ts", 'import { b } from "../server/lib/b.js";'],
  ])("allows %s", (_, file, text) => {
    expect(wrongImportsOf(file, text)).toEqual([]);
  });
});
