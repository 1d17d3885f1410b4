/*
 * Checks where the list of MCP servers comes from and how long it is remembered. Each test steers
 * the sandbox's agent, asks for the servers, and compares the names and sources. The list lives in
 * a module variable, so without the clearing before each test, one test's servers could answer the
 * next.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { agentLog, openSandbox, type Sandbox, steerAgent } from "../../../test/bench/index.js";
import { resetClaudeBinCache } from "./agent-binary.js";
import { clearMcpCache, discoverMcpServers, listMcpServers } from "./mcp-discovery.js";

let sandbox: Sandbox;

beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  clearMcpCache();
  resetClaudeBinCache();
});
afterEach(() => void vi.restoreAllMocks());

const server = { command: "npx" };
const questions = () => agentLog(sandbox.agentDir).filter(({ event }) => event === "start").length;

describe("discoverMcpServers", () => {
  it("returns the agent's own list", async () => {
    // A name ends at a colon followed by a space, so "plugin:x:chrome-devtools" stays whole.
    steerAgent(sandbox.agentDir, { mcpServers: { "plugin:x:chrome-devtools": server, docs: server } });
    expect(await discoverMcpServers()).toEqual([
      { name: "docs", source: "claude-cli" },
      { name: "plugin:x:chrome-devtools", source: "claude-cli" },
    ]);
  });

  it("reads the settings files if the agent doesn't answer, and prefers the closest one", async () => {
    steerAgent(sandbox.agentDir, { mcpFails: true });
    const project = join(sandbox.root, "site");
    mkdirSync(project);
    writeFileSync(
      join(sandbox.home, ".claude.json"),
      JSON.stringify({ mcpServers: { b: server, a: server } }),
    );
    // An array names no server, so neither "c" nor its index may appear.
    writeFileSync(join(sandbox.claudeConfigDir, "settings.json"), JSON.stringify({ mcpServers: ["c"] }));
    // The project's file is read into the list last, so its "a" replaces the user's.
    writeFileSync(join(project, ".mcp.json"), JSON.stringify({ mcpServers: { a: server } }));
    expect(await discoverMcpServers(project)).toEqual([
      { name: "a", source: "project" },
      { name: "b", source: "user-config" },
    ]);
    writeFileSync(join(project, ".mcp.json"), "{");
    expect(await discoverMcpServers(project)).toContainEqual({ name: "a", source: "user-config" });
  });
});

describe("listMcpServers", () => {
  it("asks the agent once for all callers, then answers from memory and updates an old list in the background", async () => {
    steerAgent(sandbox.agentDir, { mcpServers: { docs: server } });
    // The second call joins the lookup that the first one started, so its folder has no effect.
    const [first, second] = await Promise.all([listMcpServers(), listMcpServers("/elsewhere")]);
    expect(first).toEqual([{ name: "docs", source: "claude-cli" }]);
    expect(second).toBe(first);
    steerAgent(sandbox.agentDir, { mcpServers: { other: server } });
    expect(await listMcpServers()).toBe(first);
    expect(questions()).toBe(1);

    const now = Date.now();
    // The list is now older than the 300,000 ms after which it is updated.
    vi.spyOn(Date, "now").mockReturnValue(now + 300_001);
    expect(await listMcpServers()).toBe(first);
    await vi.waitFor(async () =>
      expect(await listMcpServers()).toEqual([{ name: "other", source: "claude-cli" }]),
    );
    // The polling adds no third question, because the new list is stamped with the mocked time and
    // stays fresh.
    expect(questions()).toBe(2);
  });

  it("asks again as long as only the files have an answer", async () => {
    steerAgent(sandbox.agentDir, { mcpFails: true });
    expect(await listMcpServers()).toEqual([]);
    // The empty list wasn't remembered, so this works without clearing the cache.
    steerAgent(sandbox.agentDir, { mcpFails: false, mcpServers: { docs: server } });
    expect(await listMcpServers()).toHaveLength(1);
  });
});
