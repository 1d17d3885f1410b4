/*
 * Runs `installCursorMcp` against a sandbox home, so the default path from `cursorMcpPath` leads
 * to a throwaway settings file. One test merges entries into a user's file and repeats the call,
 * another feeds it damaged files, and the last passes no entries at all.
 */
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import { openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { cursorMcpPath, installCursorMcp } from "./cursor-mcp.js";

const entries = { "plenara-docs": { command: "plenara", args: ["docs-mcp"] } };

let sandbox: Sandbox;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
});

function write(text: string): void {
  mkdirSync(join(sandbox.home, ".cursor"));
  writeFileSync(cursorMcpPath(), text, { mode: 0o644 });
}

it("registers our servers next to those of the user, only once", async () => {
  write(JSON.stringify({ theme: 1, mcpServers: { own: { url: "a" } } }));
  expect(await installCursorMcp({ entries })).toEqual({ servers: ["own", "plenara-docs"], wrote: true });
  expect(JSON.parse(readFileSync(cursorMcpPath(), "utf8"))).toEqual({
    theme: 1,
    mcpServers: { own: { url: "a" }, ...entries },
  });
  // The file starts out as 0o644, so this shows that the mode is tightened and not carried over.
  expect(statSync(cursorMcpPath()).mode & 0o777).toBe(0o600);
  expect(await installCursorMcp({ entries })).toMatchObject({ wrote: false });
});

// The first two texts parse but fail the object checks, while the third makes `JSON.parse` throw.
it.each([
  ["[]", "is not a JSON object"],
  ['{"mcpServers":[]}', "is not a JSON object"],
  ["{", "could not be parsed"],
])("doesn't change a file that contains %s", async (text, reason) => {
  write(text);
  expect(await installCursorMcp({ entries })).toEqual({
    servers: [],
    wrote: false,
    skipped: expect.stringContaining(`${cursorMcpPath()} ${reason}`),
  });
  expect(readFileSync(cursorMcpPath(), "utf8")).toBe(text);
});

it("creates no file if there is nothing to register", async () => {
  expect(await installCursorMcp({ entries: {} })).toEqual({ servers: [], wrote: false });
  // The folder must not appear either, because it is only created when there are entries.
  expect(existsSync(join(sandbox.home, ".cursor"))).toBe(false);
});
