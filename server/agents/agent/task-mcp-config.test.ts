import { existsSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { AppConfig } from "../../../common/records/config.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { BROWSER_DEVTOOLS_PACKAGE } from "./browser-devtools.js";
import { npxCommand } from "./mcp-entries.js";
import {
  buildTaskMcpContext,
  removeTaskMcpConfig,
  type TaskMcpContext,
  taskMcpConfigPath,
  writeTaskMcpConfig,
} from "./task-mcp-config.js";

const commands = vi.hoisted(() => new Set<string>());
vi.mock("../../lib/self-invocation.js", async (original) => ({
  ...(await original<typeof import("../../lib/self-invocation.js")>()),
  hasCliCommand: (name: string) => commands.has(name),
}));

let sandbox: Sandbox;

beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  commands.clear();
  for (const name of ["memory", "docs", "marrowby", "marrowby-card", "board", "studio"])
    commands.add(`${name}-mcp`);
});

const nothing: TaskMcpContext = {
  slug: "my site",
  cloudEnabled: false,
  cloudSynced: false,
  cli: { exec: "/node", args: ["/cli.js"], env: {} },
  mcpTransport: "http",
  workersUrl: "",
  browserLookupPaths: [],
};
const everything: TaskMcpContext = {
  ...nothing,
  cloudEnabled: true,
  cloudSynced: true,
  workersUrl: "https://cloud.example//",
  marrowby: "https://tickets.example",
  board: "http://127.0.0.1:4000",
  studio: { url: "http://127.0.0.1:4000", workspace: "/work" },
  rirorazServerPath: "/riroraz.js",
};

async function serversOf(context: TaskMcpContext): Promise<Record<string, unknown>> {
  const path = await writeTaskMcpConfig("abcde", context);
  return path ? JSON.parse(readFileSync(path, "utf8")).mcpServers : {};
}

describe("writeTaskMcpConfig", () => {
  it("lists every server that applies, and no token", async () => {
    const own = (...args: string[]) => ({ command: "/node", args: ["/cli.js", ...args] });
    const cloud = (path: string) => ({
      type: "http",
      url: `https://cloud.example/mcp/${path}`,
      headers: { Authorization: `Bearer \${VOXBURY_API_TOKEN}` },
    });
    const board = [
      "--url",
      "http://127.0.0.1:4000",
      "--slug",
      "my site",
      "--session",
      "abcde",
      "--card",
      "abcde",
    ];
    expect(await serversOf(everything)).toEqual({
      memory: cloud("memory/my%20site"),
      docs: cloud("docs"),
      marrowby: own("marrowby-mcp", "--url", "https://tickets.example/mcp"),
      "marrowby-card": own("marrowby-card-mcp", "--slug", "my site", "--task-id", "abcde"),
      board: own("board-mcp", ...board),
      studio: own("studio-mcp", "--url", "http://127.0.0.1:4000", "--worktree", "/work"),
      riroraz: { command: "node", args: ["/riroraz.js"] },
    });
    expect(statSync(taskMcpConfigPath("abcde")).mode & 0o777).toBe(0o600);
    await removeTaskMcpConfig("abcde");
    await removeTaskMcpConfig("abcde");
    expect(existsSync(taskMcpConfigPath("abcde"))).toBe(false);
  });

  it("runs the cloud's servers as local commands if they can't be reached directly", async () => {
    const env = { ELECTRON_RUN_AS_NODE: "1" };
    const cli = { ...nothing.cli, env };
    for (const context of [
      { ...everything, workersUrl: " ", cli },
      { ...everything, mcpTransport: "stdio" as const, cli },
    ]) {
      const { memory, docs } = await serversOf(context);
      expect(memory).toEqual({ command: "/node", args: ["/cli.js", "memory-mcp", "--slug", "my site"], env });
      expect(docs).toEqual({ command: "/node", args: ["/cli.js", "docs-mcp"], env });
    }
  });

  it("leaves out servers whose command doesn't exist, and writes no empty file", async () => {
    commands.clear();
    expect(Object.keys(await serversOf(everything))).toEqual(["memory", "docs", "riroraz"]);
    expect(await writeTaskMcpConfig("other", nothing)).toBeNull();
    expect(existsSync(taskMcpConfigPath("other"))).toBe(false);
    await expect(writeTaskMcpConfig("../config", everything)).rejects.toThrow("Invalid task id");
  });

  it("adds the browser for users who have the devtools server", async () => {
    const settings = { mcpServers: { "chrome-devtools": { args: ["-e", "/my/browser", "--headless"] } } };
    writeFileSync(join(sandbox.home, ".claude.json"), JSON.stringify(settings));
    expect(await serversOf(nothing)).toEqual({
      "chrome-devtools": npxCommand([BROWSER_DEVTOOLS_PACKAGE, "--isolated", "-e", "/my/browser"]),
    });
  });
});

describe("buildTaskMcpContext", () => {
  const project = { repoPath: "/repo" };
  const card = { skills: ["dna", "riroraz"] };

  async function build(
    config: Partial<AppConfig>,
    port: number,
    studio: { error: string } | { client: unknown },
  ) {
    const designs = { resolveStudioClient: async () => studio };
    const ctx = { config: { ...defaultConfig(), ...config }, port, designs };
    return buildTaskMcpContext(ctx, "site", project, card, "/work");
  }

  it("uses the port that the server listens on, not the configured one", async () => {
    const context = await build({ port: 1, rirorazServerPath: " ~/r.js " }, 4000, { client: {} });
    expect(context).toMatchObject({
      board: "http://127.0.0.1:4000",
      studio: { url: "http://127.0.0.1:4000", workspace: "/work" },
      browserLookupPaths: ["/work", "/repo"],
      rirorazServerPath: join(sandbox.home, "r.js"),
      cloudEnabled: false,
    });
    expect((await build({}, 4000, { error: "not set up" })).studio).toBeUndefined();
  });

  it.each([
    ["while nothing is served", {}, 0],
    ["when it is switched off", { boardMcp: false }, 4000],
  ])("leaves the board out %s", async (_, config, port) => {
    const { board, studio } = await build(config, port, { client: {} });
    expect([board, studio]).toEqual([undefined, undefined]);
  });
});
