/*
 * Checks which command and input the parser makes of given words, and that the table matches
 * CLI_COMMANDS.
 */
import { expect, it } from "vitest";
import { CLI_COMMANDS } from "../server/lib/self-invocation.js";
import { COMMANDS } from "./command-table.js";
import { parseCommandLine } from "./parser.js";

// The last input value is the options object. toMatchObject still compares the length of arrays,
// so the extra words after `brand import` must not appear in the input.
it.each([
  ["", [], [{ open: true }]],
  ["", ["--no-open"], [{ open: false }]],
  ["add", ["add", "--name", "Site", "dir"], ["dir", { name: "Site" }]],
  ["task", ["task", "site", "Fix it"], ["site", "Fix it", {}]],
  ["task", ["task", "-d", "-b", "v2", "site", "--", "-x"], ["site", "-x", { base: "v2", direct: true }]],
  ["config", ["config", "set", "port", "-1"], ["set", "port", "-1", {}]],
  ["brand import", ["brand", "import", "acme", "--yaml=brand.yml", "more"], [{}]],
  ["memory-mcp", ["memory-mcp", "--slug", "site"], [{ slug: "site", scope: true }]],
])("calls the command %j for %j", (path, words, input) => {
  expect(parseCommandLine(words)).toMatchObject({ row: { path }, input });
});

it("has exactly the commands that other code may write into files", () => {
  expect(COMMANDS.map(({ path }) => path).sort()).toEqual([...CLI_COMMANDS].sort());
});
