/*
 * Checks how a session's fields become the agent's arguments and environment variables, and how a
 * list of MCP servers becomes a file. The argument tests mostly compare whole arrays, so a changed
 * order fails them just like a missing flag. The folder test needs real folders, because a
 * settings file on disk adds a flag.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { fileSandbox } from "../../../test/bench/index.js";
import { readJsonFile } from "../../store/json-file.js";
import { aSession } from "../session.fixture.js";
import { buildFocusClaudeArgs, type SpawnMode } from "./agent-command.js";
import { writeFocusMcpConfig } from "./mcp-config.js";

/**
 * The model is blank by default, so `--model` appears only in cases that set one. `more` is spread
 * last so that it can override the defaults.
 */
const build = (fields: Partial<FocusSession>, mode: SpawnMode = "fresh", more = {}) =>
  buildFocusClaudeArgs(aSession({ model: "", ...fields }), {
    ...{ mode, mcpConfig: null, freshId: "new", claudeBaseDir: undefined },
    ...more,
  });

// The model " opus " must arrive as "opus", because the builder trims it; a blank one would add no
// flag.
it.each<[string, Partial<FocusSession>, SpawnMode, string[]]>([
  ["a plain one", {}, "fresh", ["--session-id", "new"]],
  ["one that is resumed", { claudeSessionId: "old" }, "resume", ["--resume", "old"]],
  [
    "one with everything",
    { model: " opus ", effort: "high", dangerouslySkipPermissions: true },
    "fresh",
    ["--dangerously-skip-permissions", "--model", "opus", "--effort", "high", "--session-id", "new"],
  ],
])("starts %s", (_, fields, mode, args) => {
  expect(build(fields, mode).args).toEqual(args);
});

// The error comes while the argument list is being built, so no partial list is returned.
it("refuses to resume without a conversation", () => {
  expect(() => build({}, "resume")).toThrow("Cannot resume: no captured claude session id");
});

it("passes the MCP servers and the base folder, where the session's own has priority", () => {
  const { root } = fileSandbox();
  const [own, all] = [join(root, "own"), join(root, "all")];
  // Both folders can serve as a base, but only `all` gets a settings file.
  for (const folder of [own, all]) mkdirSync(join(folder, ".claude"), { recursive: true });
  const settings = join(all, ".claude/settings.json");
  writeFileSync(settings, "{}");
  const more = { mcpConfig: "/mcp.json", claudeBaseDir: all };
  expect(build({}, "fresh", more).args).toEqual([
    ...["--mcp-config", "/mcp.json", "--add-dir", all, "--settings", settings, "--session-id", "new"],
  ]);
  // The session's own folder wins although `all` is passed too.
  expect(build({ claudeWorkingBaseDir: own }, "fresh", more).args).toContain(own);
});

// Forcing needs a model: `subagentModelForce` alone sets neither variable.
it.each([
  [{}, {}],
  [{ subagentModelForce: true }, {}],
  [{ subagentModel: "haiku" }, { CLAUDE_CODE_SUBAGENT_MODEL: "haiku" }],
  [
    { subagentModel: "haiku", subagentModelForce: true },
    { CLAUDE_CODE_SUBAGENT_MODEL: "haiku", CLAUDE_CODE_SUBAGENT_MODEL_FORCE: "1" },
  ],
])("sets the environment variables for %j", (fields, env) => {
  expect(build(fields).env).toEqual({ CLAUDE_CODE_DISABLE_BG_EXIT_HANDOFF: "1", ...env });
});

it("writes the MCP servers to the session's own file, and deletes that if there are none", async () => {
  const none = { args: [], env: {}, headers: {} };
  // Two servers are called "board". The later one wins, so the file holds "node" and not "mine".
  const path = await writeFocusMcpConfig("f1", [
    { ...none, name: "board", transport: "stdio", command: "mine" },
    { ...none, name: "docs", transport: "http", url: "http://127.0.0.1:1", headers: { A: "b" } },
    { ...none, name: "plain", transport: "http" },
    { ...none, name: "board", transport: "stdio", command: "node", args: ["x"], env: { B: "c" } },
  ]);
  // Empty args, env and headers are left out, and a missing url becomes an empty string.
  expect(await readJsonFile(path ?? "")).toEqual({
    mcpServers: {
      board: { command: "node", args: ["x"], env: { B: "c" } },
      docs: { type: "http", url: "http://127.0.0.1:1", headers: { A: "b" } },
      plain: { type: "http", url: "" },
    },
  });
  expect(await writeFocusMcpConfig("f1", [])).toBeNull();
  // The path from the first call is read again to show that the file itself is gone.
  expect(await readJsonFile(path ?? "")).toBeNull();
});
