/*
 * Drives the setup router against a sandbox with a fake agent and a real terminal manager, which
 * are both new for each test. The tests change the sandbox between calls, by steering the agent,
 * deleting its program or writing a credentials file, and expect the next call to notice. The last
 * test only compares the commands built for Windows, so it runs on any platform.
 */
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, onTestFinished } from "vitest";
import { agentEvent, openSandbox, type Sandbox, steerAgent } from "../../../../test/bench/index.js";
import { TerminalManager } from "../../../agents/terminal/terminal-manager.js";
import { contextOf } from "../context.fixture.js";
import { claudeInstallCommand, claudeLoginCommand } from "./commands.js";
import { claudeSetupRouter } from "./router.js";
import { claudeSetupStatus } from "./status.js";

/** Starting a program can take long on a busy machine. */
const PATIENCE = { timeout: 30_000 };

let sandbox: Sandbox;
let terminalManager: TerminalManager;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  terminalManager = new TerminalManager();
  // Ends the programs even if a test fails halfway. Otherwise the fake installer could go on
  // sleeping after it.
  onTestFinished(() => terminalManager.killAll());
});
const caller = () => claudeSetupRouter.createCaller(contextOf({ terminalManager }));
/**
 * Removes only the program. Other files in the sandbox stay.
 */
const uninstall = () => rmSync(join(sandbox.binDir, "claude"));
const SIGNED_IN = '{"claudeAiOauth":{"accessToken":"t"}}';

describe("status", () => {
  it("notices that the agent was removed or signed out", async () => {
    expect(await caller().status()).toEqual({ installed: true, loggedIn: true });
    steerAgent(sandbox.agentDir, { signedIn: false });
    expect(await caller().status()).toEqual({ installed: true, loggedIn: false });
    uninstall();
    expect(await caller().status()).toEqual({ installed: false, loggedIn: false });
  });

  // Both answers other than true lead to the stored token. The agent's answer stays the same
  // throughout, so only the new file can turn loggedIn from false to true.
  it.each([false, null])("trusts a stored token if the agent answers %s", async (answer) => {
    const status = () => claudeSetupStatus({ askSignedIn: async () => answer });
    expect(await status()).toEqual({ installed: true, loggedIn: false });
    writeFileSync(join(sandbox.claudeConfigDir, ".credentials.json"), SIGNED_IN);
    expect(await status()).toEqual({ installed: true, loggedIn: true });
  });
});

describe("start", () => {
  it("runs the agent's sign-in in the home folder, and ends an installer that is still running", async () => {
    // This curl prints a script instead of downloading one. A shell that runs it says "installing"
    // and then sleeps for 60 seconds, so the installer is still alive when the sign-in starts.
    writeFileSync(join(sandbox.binDir, "curl"), "#!/bin/sh\necho 'echo installing; sleep 60'\n", {
      mode: 0o755,
    });
    const { terminalId } = await caller().start({ step: "install" });
    await expect.poll(() => terminalManager.getBuffer(terminalId), PATIENCE).toContain("installing");
    // Remember the process id, because the terminal id is the same for both steps and can't show
    // that the program was replaced.
    const installer = terminalManager.getPid(terminalId);

    await caller().start({ step: "login" });
    expect(await agentEvent(sandbox.agentDir, "start")).toMatchObject({ args: [], cwd: sandbox.home });
    expect(terminalManager.list()).toEqual([terminalId]);
    expect(terminalManager.getPid(terminalId)).not.toBe(installer);
    expect(await caller().alive()).toEqual({ alive: true });

    expect(await caller().stop()).toEqual({ ok: true });
    expect(await caller().alive()).toEqual({ alive: false });
    // Stopping again is no error, although nothing is left to kill.
    expect(await caller().stop()).toEqual({ ok: true });
  });

  it("refuses to sign in without an agent", async () => {
    uninstall();
    await expect(caller().start({ step: "login" })).rejects.toMatchObject({
      code: "PRECONDITION_FAILED",
      message: "Install Claude Code first.",
    });
  });
});

it("returns commands for Windows", () => {
  expect(claudeInstallCommand("win32")).toMatchObject({
    command: "powershell",
    args: ["-NoProfile", "-ExecutionPolicy", "Bypass", "-Command", expect.stringMatching(/^irm \S+ \| iex$/)],
  });
  // toEqual ignores properties that are undefined, so this also passes if the command carries an
  // unset option.
  expect(claudeLoginCommand("C:\\claude.exe", "win32")).toEqual({ command: "C:\\claude.exe", args: [] });
});
