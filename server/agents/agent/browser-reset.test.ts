import { type ChildProcess, spawn } from "node:child_process";
import { lstatSync, mkdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, onTestFinished } from "vitest";
import { answerTool, isAlive, openSandbox, type Sandbox, toolCalls } from "../../../test/bench/index.js";
import { killOrphanedChromeProcesses, resetChromeDevtoolsMcp } from "./browser-reset.js";

let sandbox: Sandbox;

beforeEach(() => {
  sandbox = openSandbox({ apply: true });
});

describe("resetChromeDevtoolsMcp", () => {
  const profile = () => join(sandbox.home, ".cache/chrome-devtools-mcp/chrome-profile");
  const lock = () => join(profile(), "SingletonLock");

  beforeEach(() => {
    mkdirSync(profile(), { recursive: true });
    symlinkSync("nowhere-7", lock());
    answerTool(sandbox, { tool: "pgrep", stdout: "7\n8\n" });
  });

  it("kills the browsers and removes the locks that they leave", async () => {
    answerTool(sandbox, { tool: "pkill", exit: 1 });
    const report = { killed: 2, locksRemoved: 1, profileExists: true, warnings: [] };
    expect(await resetChromeDevtoolsMcp({ dryRun: true })).toEqual({ ...report, dryRun: true });
    expect([toolCalls(sandbox, "pkill"), lstatSync(lock()).isSymbolicLink()]).toEqual([[], true]);

    expect(await resetChromeDevtoolsMcp()).toEqual({ ...report, dryRun: false });
    expect(toolCalls(sandbox, "pkill")[0]?.args).toEqual(["-9", "-f", "chrome-devtools-mcp/chrome-profile"]);
    expect(() => lstatSync(lock())).toThrow("ENOENT");
  });

  it("reports browsers that can't be killed", async () => {
    answerTool(sandbox, { tool: "pkill", exit: 3, stderr: "not permitted\n" });
    expect((await resetChromeDevtoolsMcp()).warnings).toEqual(["pkill returned non-zero: not permitted"]);
  });

  it("only removes the locks on Windows, and logs that once", async () => {
    const said: string[] = [];
    const options = { platform: "win32", log: (message: string) => said.push(message) } as const;
    expect(await resetChromeDevtoolsMcp(options)).toMatchObject({ killed: 0, locksRemoved: 1 });
    expect(await killOrphanedChromeProcesses([], options)).toBe(0);
    expect(said).toEqual(["not available on Windows"]);
    expect(toolCalls(sandbox, "pgrep")).toEqual([]);
  });
});

describe("killOrphanedChromeProcesses", () => {
  /**
   * Starts a process that stands in for a browser. The test's process list gives it a browser's command and parents.
   */
  function startBrowser(): ChildProcess {
    const child = spawn("sleep", ["60"]);
    onTestFinished(() => void child.kill("SIGKILL"));
    return child;
  }

  const server = "node /npx/chrome-devtools-mcp --isolated";
  const browser = "/opt/chrome --user-data-dir=/home/me/.cache/Chrome-devtools-mcp/chrome-profile";

  it.each<[string, string[], boolean]>([
    ["whose server has nobody above it", [`20 1 ${server}`], true],
    ["left to the user's service manager", [`20 15 ${server}`, "15 1 /usr/lib/systemd/systemd --user"], true],
    ["of a living terminal", [`20 77 ${server}`, "77 1 tmux"], false],
    [
      "of an agent that somebody runs elsewhere",
      [`20 21 sh -c ${server}`, `21 30 ${server}`, "30 1 claude"],
      false,
    ],
    ["whose starter can't be seen", ["21 1 other"], false],
  ])("kills only orphans: a browser %s", async (_, others, isOrphan) => {
    const child = startBrowser();
    const listing = [
      ...others,
      `  ${child.pid} 20 ${browser}`,
      "40 1 /opt/chrome --user-data-dir=/home/me/own",
    ];
    const exec = async () => ({
      code: 0,
      stdout: `${listing.join("\n")}\n`,
      stderr: "",
      timedOut: false,
      truncated: false,
    });
    const ended = new Promise((resolve) => child.once("exit", resolve));
    expect(await killOrphanedChromeProcesses([77], { exec })).toBe(isOrphan ? 1 : 0);
    if (isOrphan) await ended;
    expect(isAlive(child.pid ?? 0)).toBe(!isOrphan);
  });
});
