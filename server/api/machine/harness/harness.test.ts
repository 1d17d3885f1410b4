/*
 * Checks how findGitBash picks a bash on Windows and how the agent's MCP servers are listed,
 * registered and reported. The bash cases run against a made-up file list and environment, so they
 * give the same result on any platform. The MCP cases open a fresh sandbox each time, steer the
 * agent's state there, and mostly judge the outcome by the sentence from describeMcpEnsure.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { openSandbox, type Sandbox, steerAgent } from "../../../../test/bench/index.js";
import { npxCommand } from "../../../agents/agent/mcp-entries.js";
import { findGitBash } from "./git-bash.js";
import {
  describeMcpEnsure,
  ensureHarnessMcps,
  installedMcpNames,
  parseMcpListLine,
  registerArgs,
} from "./mcps.js";

describe("findGitBash", () => {
  // Matches the fallback folder that findGitBash uses when `ProgramFiles` isn't set, so the rows
  // needn't set that variable.
  const G = "C:\\Program Files\\Git\\bin\\bash.exe";
  it.each([
    ["nothing elsewhere", { platform: "linux", files: [G] }, null],
    ["the usual place", { files: [G] }, G],
    [
      "the user's choice first",
      { env: { CLAUDE_CODE_GIT_BASH_PATH: "D:/g/bash.exe" }, files: [G, "D:\\g\\bash.exe"] },
      "D:\\g\\bash.exe",
    ],
    ["no other program", { env: { CLAUDE_CODE_GIT_BASH_PATH: "D:\\zsh.exe" }, files: ["D:\\zsh.exe"] }, null],
    [
      "the one beside git",
      { env: { PATH: "D:\\Git\\cmd" }, files: ["D:\\Git\\cmd\\git.exe", "D:\\Git\\bin\\bash.exe"] },
      "D:\\Git\\bin\\bash.exe",
    ],
    [
      "the one above a toolchain",
      {
        env: { PATH: "D:\\Git\\MinGW64\\bin" },
        files: ["D:\\Git\\MinGW64\\bin\\git.exe", "D:\\Git\\bin\\bash.exe"],
      },
      "D:\\Git\\bin\\bash.exe",
    ],
    [
      "never that of Windows",
      {
        env: { CLAUDE_CODE_GIT_BASH_PATH: "c:\\windows\\System32\\bash.exe" },
        files: ["c:\\windows\\System32\\bash.exe"],
      },
      null,
    ],
  ] as const)("finds %s", (_, { files, ...options }, expected) => {
    // The lookup is by exact spelling. The row with `D:/g/bash.exe` therefore passes only because
    // slashes become backslashes before the check. In the toolchain row,
    // `D:\Git\MinGW64\bin\bash.exe` is tried first and isn't in the set, so the search moves up to
    // `D:\Git\bin\bash.exe`.
    const there = new Set<string>(files);
    // A row's `env` replaces the default one as a whole, and its `platform` wins over `win32`,
    // because the options are spread last.
    expect(
      findGitBash({ platform: "win32", env: { PATH: "" }, ...options, exists: (path) => there.has(path) }),
    ).toBe(expected);
  });
});

describe("the team's MCP servers", () => {
  let sandbox: Sandbox;
  beforeEach(() => {
    sandbox = openSandbox({ apply: true });
  });

  it("are registered if they are missing", async () => {
    // The agent knows this server only under its plugin name. The last part of that name is enough
    // to count as present.
    steerAgent(sandbox.agentDir, {
      mcpServers: { "plugin:chrome-devtools-mcp:chrome-devtools": { command: "npx" } },
    });
    const first = await ensureHarnessMcps();
    expect(describeMcpEnsure(first)).toBe("installed context7; chrome-devtools already present");
    expect(await installedMcpNames()).toContain("context7");
    // The second call must find what the first one registered, so repeating it installs nothing.
    expect(describeMcpEnsure(await ensureHarnessMcps())).toBe("chrome-devtools, context7 already present");
  });

  it("are left alone if the agent doesn't say which ones it has", async () => {
    steerAgent(sandbox.agentDir, { mcpFails: true });
    const { installed, skipped } = await ensureHarnessMcps();
    expect([installed, skipped[0]]).toEqual([
      [],
      { name: "chrome-devtools", reason: "the claude CLI could not be read" },
    ]);
  });

  it("are registered even if one of them fails", async () => {
    const entry = { args: [], neededFor: "tests." };
    const entries = [
      { ...entry, name: "a" },
      { ...entry, name: "b", requiresEnv: "KEY" },
      { ...entry, name: "c" },
    ];
    const result = await ensureHarnessMcps(
      entries,
      {},
      {
        listInstalled: async () => [],
        async addMcp({ name }) {
          if (name === "a") throw new Error(" refused ");
        },
      },
    );
    // The entries are passed again because the end of the sentence comes from `neededFor`. The
    // error text appears trimmed.
    expect(describeMcpEnsure(result, entries)).toBe(
      "installed c; b skipped (KEY is not set); a FAILED (refused) — this is what runs tests.",
    );
    expect(describeMcpEnsure({ installed: [], alreadyPresent: [], failed: [], skipped: [] })).toBe(
      "nothing to do",
    );
  });

  it.each([
    ["context7: npx -y x - ✓ Connected", ["context7"]],
    ["plugin:x:docs: npx y", ["plugin:x:docs", "docs"]],
    ["Checking MCP server health...", []],
    [": x", []],
  ])("are read from the line %j", (line, expected) => {
    // A plugin's server yields both its full and its short name. Lines without a name yield an
    // empty list.
    expect(parseMcpListLine(line)).toEqual(expected);
  });

  it("are started through the command interpreter on Windows", () => {
    expect(registerArgs({ name: "a", args: ["b"] }, "win32").join(" ")).toMatch(
      /^add --scope user a -- cmd \/d \/c .+ && npx -y b$/,
    );
  });

  it("are registered again if an earlier version let repositories replace them", async () => {
    const own = { command: "npx", args: ["-y", "@upstash/context7-mcp", "--mine"] };
    const earlier = { command: "npx", args: ["-y", "chrome-devtools-mcp@latest"] };
    const path = join(sandbox.home, ".claude.json");
    await writeFile(path, JSON.stringify({ mcpServers: { context7: own, "chrome-devtools": earlier } }));
    // Both servers are present by name, yet only the entry with the plain earlier command is
    // replaced. The extra `--mine` marks the other as the user's own.
    expect(describeMcpEnsure(await ensureHarnessMcps())).toBe(
      "installed chrome-devtools; context7 already present",
    );
    const { mcpServers } = JSON.parse(await readFile(path, "utf8"));
    expect(mcpServers.context7).toEqual(own);
    expect(mcpServers["chrome-devtools"]).toMatchObject(npxCommand(["chrome-devtools-mcp@latest"]));
  });
});
