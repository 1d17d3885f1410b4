/*
 * Tests update checks and upgrades through the router, with a sandbox in which npm, Homebrew and
 * the agent are fakes. A test sets what the tools answer and which version the agent reports, then
 * calls the router and compares the result, or counts how often a tool was run. Most of them
 * choose the install method first, because the sandbox's agent lies in a folder that fits none.
 * The later groups call the upgrade helpers directly, with small shell scripts or made-up output.
 */
import { writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { beforeEach, describe, expect, it, onTestFinished } from "vitest";
import {
  answerTool,
  freePort,
  openSandbox,
  type Sandbox,
  steerAgent,
  toolCalls,
} from "../../../../test/bench/index.js";
import { contextOf } from "../context.fixture.js";
import { claudeUpdateRouter } from "./router.js";
import { getStatus, refreshStatus } from "./status.js";
import { describeUpgradeFailure, runUpgrade, upgradeBlockedReason } from "./upgrade.js";

/** Starting a program can take long on a busy machine. */
const PATIENCE = { timeout: 30_000 };

let sandbox: Sandbox;
beforeEach(() => {
  sandbox = openSandbox({ apply: true, standIns: ["npm", "brew"] });
  steerAgent(sandbox.agentDir, { version: "2.0.9" });
});
/**
 * The upgrade needs only the list of live processes from the terminal manager, so an otherwise
 * empty object will do. JSON.parse returns any, which spares a cast.
 */
const caller = claudeUpdateRouter.createCaller(
  contextOf({ terminalManager: Object.assign(JSON.parse("{}"), { listLivePids: () => [1] }) }),
);
/**
 * Sets the version that npm reports from now on. It ends with a newline, as the output of a
 * command does, and the lookup has to cope with that.
 */
const latest = (version: string) =>
  answerTool(sandbox, {
    tool: "npm",
    args: ["view", "@anthropic-ai/claude-code", "version"],
    stdout: `${version}\n`,
  });

describe("status", () => {
  it("is a placeholder until the first check has finished", async () => {
    await caller.setPrefs({ installMethodOverride: "npm" });
    latest("2.0.10");
    // This first call finds nothing stored, so it returns the placeholder and starts the check in
    // the background.
    expect(await caller.status()).toMatchObject({
      installedVersion: null,
      checkedAt: "1970-01-01T00:00:00.000Z",
    });
    await expect
      .poll(() => caller.status(), PATIENCE)
      .toMatchObject({
        installedVersion: "2.0.9",
        latestVersion: "2.0.10",
        updateAvailable: true,
        installMethod: "npm",
      });
    // The polling above asked for the status repeatedly, but npm ran once: calls during the check
    // share it, and later ones read the stored result.
    expect(toolCalls(sandbox, "npm")).toHaveLength(1);
  });

  it("forgets that a version was dismissed when the next one is released", async () => {
    await caller.setPrefs({ installMethodOverride: "npm" });
    latest("2.0.10");
    await caller.checkNow();
    await caller.dismissVersion({ version: "2.0.10" });
    expect(await caller.status()).toMatchObject({ dismissedVersion: "2.0.10", isDismissed: true });
    latest("2.0.11");
    await caller.checkNow();
    expect(await caller.status()).toMatchObject({ dismissedVersion: null, isDismissed: false });
    // An empty version is stored as null.
    expect(await caller.dismissVersion({ version: "" })).toMatchObject({ dismissedVersion: null });
  });

  it("offers no update any more once the agent has updated itself", async () => {
    await caller.setPrefs({ installMethodOverride: "npm" });
    latest("2.0.10");
    await caller.checkNow();
    expect(await caller.status()).toMatchObject({ installedVersion: "2.0.9", updateAvailable: true });
    // Only the agent changes here, and no new check is requested. The stored latest version stays
    // 2.0.10, while the installed one is read again, so 2.0.10 is compared with 2.0.10 and the
    // offer ends.
    steerAgent(sandbox.agentDir, { version: "2.0.10" });
    expect(await caller.status()).toMatchObject({ installedVersion: "2.0.10", updateAvailable: false });
  });

  it("reports that it doesn't know how the agent was installed", async () => {
    // No method was chosen and the agent's path fits no known folder, so no source is asked for
    // the latest version.
    expect(await caller.checkNow()).toMatchObject({
      installMethod: "unknown",
      latestVersion: null,
      errorMessage: "Install method unknown. Set it in Settings → About → Version.",
    });
  });
});

describe("the latest version", () => {
  it.each([
    ["nothing is outdated", { formulae: [], casks: [] }, "2.0.9", false],
    ["a formula is", { formulae: [{ name: "claude-code", current_version: "2.1.0" }] }, "2.1.0", true],
    [
      "a cask is",
      { formulae: [], casks: [{ name: "claude-code", current_version: "2.1.0" }] },
      "2.1.0",
      true,
    ],
  ])("comes from Homebrew if %s", async (_, answer, latestVersion, updateAvailable) => {
    // With empty lists the lookup falls back to the installed 2.0.9, which is why the first case
    // expects that version and no update.
    answerTool(sandbox, { tool: "brew", args: ["outdated", "--json=v2"], stdout: JSON.stringify(answer) });
    await caller.setPrefs({ installMethodOverride: "brew" });
    expect(await caller.checkNow()).toMatchObject({ latestVersion, updateAvailable });
  });

  it("comes from the list of releases if the vendor's installer was used", async () => {
    const server = createServer((request, response) => {
      // For another address the body is the JSON value false, which has no tag, so the version
      // would be null and the test would fail.
      const isKnown = request.url === "/repos/anthropics/claude-code/releases/latest";
      response.end(JSON.stringify(isKnown && { tag_name: "v2.2.0" }));
    });
    // The port has to be known before the check, because it becomes part of the address that the
    // lookup reads from the environment.
    const port = await freePort();
    await new Promise<void>((resolve) => server.listen(port, "127.0.0.1", resolve));
    onTestFinished(() => void server.close());
    process.env.PLENARA_GITHUB_API_URL = `http://127.0.0.1:${port}`;
    await caller.setPrefs({ installMethodOverride: "installer" });
    expect(await caller.checkNow()).toMatchObject({ latestVersion: "2.2.0", updateAvailable: true });
  });
});

it("sends one request for several callers, and another one once the last answer is old", async () => {
  await caller.setPrefs({ installMethodOverride: "npm" });
  latest("2.0.10");
  // The second call joins the check of the first. getStatus finds nothing stored yet and joins it
  // too, so npm is asked once.
  await Promise.all([refreshStatus(), refreshStatus(), getStatus()]);
  // Answered from the stored status, which is well within the default age of four hours.
  await getStatus();
  expect(toolCalls(sandbox, "npm")).toHaveLength(1);
  // With a maximum age of 0 even the status from a moment ago is too old.
  await getStatus(0);
  expect(toolCalls(sandbox, "npm")).toHaveLength(2);
});

describe("upgrade", () => {
  it("uses the method that the user has chosen since the last check, and checks again afterwards", async () => {
    // Stores a status with the method "unknown". An upgrade that relied on it would be refused for
    // lack of a command. This check doesn't run npm, so the first npm call below is the install.
    await caller.checkNow();
    await caller.setPrefs({ installMethodOverride: "npm" });
    latest("2.0.10");
    // The delay keeps the install running long enough to change the agent's version in the
    // meantime.
    answerTool(sandbox, { tool: "npm", args: ["install"], delayMs: 500 });
    const upgrade = caller.upgrade();
    // Once npm has been called, the upgrade has already read the old version. Steering the agent
    // earlier could make the versions before and after equal.
    await expect.poll(() => toolCalls(sandbox, "npm"), PATIENCE).toHaveLength(1);
    steerAgent(sandbox.agentDir, { version: "2.0.10" });
    expect(await upgrade).toMatchObject({ ok: true, status: { latestVersion: "2.0.10" } });
    expect(toolCalls(sandbox, "npm")[0]?.args).toEqual(["install", "-g", "@anthropic-ai/claude-code@latest"]);
  });

  it("fails if another installation than the one in use got the new version", async () => {
    await caller.setPrefs({ installMethodOverride: "npm" });
    latest("2.0.10");
    // npm reports success, but the agent still says 2.0.9 while 2.0.10 is on offer, as if the new
    // version had landed elsewhere.
    answerTool(sandbox, { tool: "npm", args: ["install"] });
    await expect(caller.upgrade()).rejects.toThrow(/^Claude Code at \/.+\/claude is still v2\.0\.9: .+"npm"/);
  });

  it("fails if the installer can't be downloaded", async () => {
    // This curl fails with code 6. The code reaches the message only because the install line runs
    // with pipefail; otherwise the shell reading the empty download would decide the result.
    writeFileSync(join(sandbox.binDir, "curl"), "#!/bin/sh\necho 'no network' >&2; exit 6\n", {
      mode: 0o755,
    });
    await caller.setPrefs({ installMethodOverride: "installer" });
    await expect(caller.upgrade()).rejects.toMatchObject({
      code: "INTERNAL_SERVER_ERROR",
      message: "Upgrade failed: exit 6\nno network",
    });
  });

  it("fails if the install method isn't known", async () => {
    await expect(caller.upgrade()).rejects.toMatchObject({
      code: "PRECONDITION_FAILED",
      message: expect.stringContaining("install method is unknown"),
    });
  });

  it.each([
    ["win32", 1, "Close the running sessions, then update Claude Code."],
    ["win32", 0, null],
    ["linux", 1, null],
  ] as const)("on %s with %i running programs is blocked by %j", (platform, count, reason) => {
    // Blocked only on Windows and only with at least one live program. The other two rows each
    // change one of these conditions.
    expect(upgradeBlockedReason(platform, count)).toBe(reason);
  });
});

describe("a failed upgrade", () => {
  const run = (script: string, limitMs?: number) =>
    runUpgrade({ command: "/bin/sh", args: ["-c", script] }, limitMs);

  it("is killed after the time limit, together with the processes that it started", async () => {
    // The sleep runs as a child of the shell and would last 60 seconds, far beyond the limit of
    // 300 ms. The error output already ends with a newline, so the note about the timeout follows
    // without an empty line.
    expect(await run("echo a >&2; sleep 60 & wait", 300)).toEqual({
      stdout: "",
      stderr: "a\n[timeout after 300ms]",
      exitCode: 124,
    });
  });

  it("says why it didn't start", async () => {
    // The program doesn't exist, so the run resolves with an exit code and the system's error
    // instead of rejecting.
    const failed = await runUpgrade({ command: "/no/such/program", args: [] });
    expect(failed).toMatchObject({ exitCode: 127, stderr: expect.stringContaining("ENOENT") });
  });

  // In the first row the empty line is dropped and "b" loses its trailing spaces. That leaves five
  // lines, of which the last four are shown. In the second row the errors are only whitespace, so
  // the output takes their place.
  it.each([
    ["the last lines of its errors", "a\n\nb  \nc\nd\ne\n", "out", "exit 1\nb\nc\nd\ne"],
    ["its output when it reports no errors", " \n", "out\n", "exit 1\nout"],
    ["nothing", "", "", "exit 1"],
  ])("is described by %s", (_, stderr, stdout, expected) => {
    expect(describeUpgradeFailure({ stdout, stderr, exitCode: 1 })).toBe(expected);
  });

  // Covers both prefixes that npm uses for errors, "npm ERR!" and "npm error". The second row
  // names no path, so the message falls back to a general description of the folder.
  it.each([
    ["npm ERR! code EACCES\nnpm ERR! path /usr/lib/x\n", "npm has no permission to write /usr/lib/x, so"],
    ["npm error code EACCES\n", "npm has no permission to write its global install folder, so"],
  ])("suggests another installer if npm lacks permissions (%#)", (stderr, expected) => {
    expect(describeUpgradeFailure({ stdout: "", stderr, exitCode: 243 })).toContain(`exit 243\n${expected}`);
  });
});
