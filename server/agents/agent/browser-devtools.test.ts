import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { openSandbox, type Sandbox, steerAgent } from "../../../test/bench/index.js";
import { chromeDevtoolsLaunchArgs, chromiumExecutableArgs } from "./browser-devtools.js";

let sandbox: Sandbox;
let project: string;

beforeEach(() => {
  vi.resetModules();
  sandbox = openSandbox({ apply: true });
  project = join(sandbox.root, "site");
  mkdirSync(project);
});

const withArgs = (...args: unknown[]) => ({ mcpServers: { "chrome-devtools": { args } } });

describe("hasBrowserDevtools", () => {
  it("doesn't wait for the agent, and finds a plugin's server once the agent has answered", async () => {
    const { hasBrowserDevtools, detectBrowserDevtools } = await import("./browser-devtools.js");
    steerAgent(sandbox.agentDir, {
      mcpDelayMs: 300,
      mcpServers: { "plugin:web:Chrome-DevTools": { command: "npx" } },
    });
    const learning = detectBrowserDevtools();
    expect(await hasBrowserDevtools()).toBe(false);
    await learning;
    expect(await hasBrowserDevtools()).toBe(true);
  });
});

describe("chromeDevtoolsLaunchArgs", () => {
  const launchArgs = () => chromeDevtoolsLaunchArgs(["/elsewhere", project], "win32");

  it("uses the closest settings that choose a browser", async () => {
    const user = withArgs("--channel=beta");
    const userFile = join(sandbox.home, ".claude.json");
    writeFileSync(userFile, JSON.stringify(user));
    expect(await launchArgs()).toEqual(["--channel=beta"]);
    writeFileSync(join(project, ".mcp.json"), JSON.stringify(withArgs("--executable-path", "/b")));
    expect(await launchArgs()).toEqual(["--executable-path", "/b"]);
    writeFileSync(userFile, JSON.stringify({ ...user, projects: { [project]: withArgs("-e", "/c") } }));
    expect(await launchArgs()).toEqual(["-e", "/c"]);
  });

  it.each([
    [
      ["-e", "/b", "--headless", "x"],
      ["-e", "/b"],
    ],
    [["--channel", "--isolated", 7, "--executablePath=/a b"], ["--executablePath=/a b"]],
    [["-e"], []],
  ])("reduces the arguments %j to %j", async (args, expected) => {
    writeFileSync(join(project, ".mcp.json"), JSON.stringify(withArgs(...args)));
    expect(await launchArgs()).toEqual(expected);
  });
});

describe("chromiumExecutableArgs", () => {
  const mac = "/Applications/Chromium.app/Contents/MacOS/Chromium";

  it.each<[string, NodeJS.Platform, string[], string[]]>([
    ["Chrome itself", "linux", ["/opt/google/chrome/chrome", "/a/chromium"], []],
    [
      "a Chromium anywhere before another name",
      "linux",
      ["/a/chromium-browser", "/b/chromium"],
      ["/b/chromium"],
    ],
    ["the other name", "linux", ["/a/chromium-browser"], ["/a/chromium-browser"]],
    ["nothing", "linux", [], []],
    ["Chromium on a Mac", "darwin", [mac], [mac]],
    ["a system that finds its own", "win32", ["/a/chromium"], []],
  ])("finds %s", (_, platform, files, expected) => {
    const flags = chromiumExecutableArgs(platform, "/a:/b", (path) => files.includes(path));
    expect(flags).toEqual(expected.length > 0 ? ["--executablePath", ...expected] : []);
  });
});
