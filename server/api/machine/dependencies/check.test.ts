/*
 * Tests the dependency check from the single probes up to the procedures that the page calls. Fake
 * tools, a fake cloud and a sandboxed home decide what the machine seems to have. The check keeps
 * its last result in a module variable, so the tests of the procedures depend on their order: the
 * first must begin before any check has finished, and the second relies on the result that the
 * first leaves behind.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import {
  answerTool,
  openSandbox,
  openTeamCloud,
  type Sandbox,
  steerAgent,
} from "../../../../test/bench/index.js";
import { contextOf } from "../context.fixture.js";
import { runBootDependencyCheck } from "./check.js";
import { isBareNpx, probeDependencies, provesRegistration } from "./probe.js";
import { runInstallCommand } from "./procedures.js";
import { dependenciesRouter } from "./router.js";

let sandbox: Sandbox;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  // By default the user is signed in to GitHub; tests that need the opposite answer the same call
  // with exit code 1.
  answerTool(sandbox, { tool: "gh", args: ["auth", "status"] });
});

describe("probeDependencies", () => {
  it("finds out what this machine has", async () => {
    const cloud = await openTeamCloud();
    cloud.documents.set("/api/memory/corpus", {});
    steerAgent(sandbox.agentDir, {
      mcpServers: { "plugin:chrome-devtools-mcp:chrome-devtools": { command: "npx" } },
    });
    mkdirSync(join(sandbox.home, "riroraz"));
    writeFileSync(join(sandbox.claudeConfigDir, "CLAUDE.md"), "# The kelvaro HARNESS");
    // The trailing slash, the spaces around the path and the ~ are deliberate: the probe has to
    // cope with values as users type them.
    const input = { cloudUrl: `${cloud.url}/`, cloudApiToken: cloud.token, rirorazServerPath: " ~/riroraz " };
    expect(await probeDependencies(input)).toMatchObject({
      ...{ git: true, node: true, npx: true, claudeCli: true, gh: true, ghAuthed: true },
      ...{
        chromeDevtoolsMcp: true,
        rirorazMcp: true,
        hasCloud: true,
        brainReachable: true,
        harnessInstalled: true,
        harnessBundled: true,
      },
      ...{ brew: false, gitBash: false, stateDirWritable: true, harnessOptedOut: false },
      versions: {
        git: expect.stringContaining("git version"),
        claude: expect.stringContaining("Claude Code"),
      },
    });
    // Nothing but the token differs, so an answering server isn't enough for brainReachable; it
    // must also accept the token.
    expect(await probeDependencies({ ...input, cloudApiToken: "other" })).toMatchObject({
      brainReachable: false,
    });
  });

  it("counts everything that doesn't answer as missing", async () => {
    answerTool(sandbox, { tool: "gh", args: ["auth", "status"], exit: 1 });
    rmSync(join(sandbox.binDir, "claude"));
    // A regular file as the parent makes it impossible to create the directory below it, even for
    // a user whom permissions don't stop.
    writeFileSync(join(sandbox.root, "file"), "");
    const stateDir = join(sandbox.root, "file", "below");
    expect(await probeDependencies({ stateDir })).toMatchObject({
      ...{ claudeCli: false, chromeDevtoolsMcp: false, rirorazMcp: false, ghAuthed: false },
      ...{ brainReachable: false, harnessInstalled: false, stateDirWritable: false },
    });
  });

  // A timeout counts as registered, whereas exit code 1 doesn't.
  it.each([
    [{ end: "exited", exitCode: 0 }, true],
    [{ end: "exited", exitCode: 1 }, false],
    [{ end: "timeout", exitCode: null }, true],
  ] as const)("knows whether an MCP server is registered, also if it can't start: %j", (run, expected) => {
    expect(provesRegistration(run)).toBe(expected);
  });

  it("searches for programs as Windows does", async () => {
    const files = ["C:\\t\\git.exe", "C:\\t\\winget.exe", "C:\\t\\jq.exe"];
    // Replaces the lookup on disk, so that Windows paths can be tested on any system. Just these
    // three programs exist, which is why gh and claude come out as missing.
    const search = { path: "C:\\t", exists: (file: string) => files.includes(file) };
    expect(await probeDependencies({ platform: "win32", search })).toMatchObject({
      ...{ git: true, jq: true, packageManager: "winget", gh: false, claudeCli: false, gitBash: false },
    });
    // Case, a .cmd ending and a trailing carriage return don't matter, but cmd itself is not npx.
    expect(["  Command: npx\r\n", "Command: NPX.cmd", "  Command: cmd", ""].map(isBareNpx)).toEqual([
      true,
      true,
      false,
      false,
    ]);
  });
});

describe("the procedures", () => {
  const caller = dependenciesRouter.createCaller(contextOf({}));

  it("report what is missing, since when, and what can be installed from here", async () => {
    // Nothing has been checked in this process yet, so the status is pending and installing is
    // refused.
    expect(await caller.status()).toEqual({ pending: true, problems: [], newlyMissing: [] });
    await expect(caller.install({ checkId: "gh" })).rejects.toMatchObject({
      code: "PRECONDITION_FAILED",
      message: "The dependency check has not finished yet.",
    });

    const lines: string[] = [];
    const log = (line: string) => void lines.push(line);
    // The fixed clock gives the record a recognizable time. Without an earlier record there is
    // nothing to compare with, so one summary line is logged instead of changes.
    await runBootDependencyCheck({}, { log, now: () => new Date("2030-01-01") });
    expect(lines).toEqual([
      expect.stringMatching(
        /^recorded \d+ dependency checks; changes will be reported from the next start\.$/,
      ),
    ]);

    // The sign-in is lost between the two checks, so the recheck finds a difference from the
    // record just written.
    answerTool(sandbox, { tool: "gh", args: ["auth", "status"], exit: 1 });
    const logged = vi.spyOn(console, "error").mockReturnValue();
    onTestFinished(() => logged.mockRestore());
    expect(await caller.recheck()).toEqual({ ok: true });
    expect(logged).toHaveBeenCalledWith("[deps]   Fix: Run `gh auth login`.");
    const status = await caller.status();
    // lastSeenOk is the time of the first check, when the sign-in still worked, not that of the
    // recheck.
    expect(status.newlyMissing).toEqual([
      { id: "gh", label: "GitHub CLI sign-in", lastSeenOk: "2030-01-01T00:00:00.000Z" },
    ]);
    expect(status.problems.map(({ id }) => id)).toContain("gh");
    // gh is among the problems, but what fails is its sign-in, and no installation cures that.
    expect(status.installable).toEqual([]);
    await expect(caller.install({ checkId: "git" })).rejects.toMatchObject({
      code: "PRECONDITION_FAILED",
      message: "git is not failing, so there is nothing to install.",
    });
    // The recheck has also rewritten the record, so the next comparison starts from the degraded
    // state.
    const record = JSON.parse(readFileSync(join(sandbox.dataDir, "dependencies.json"), "utf8"));
    expect(record).toMatchObject({ version: 1, checks: { gh: { level: "degraded" } } });
  });

  it("keep the last result if a check fails", async () => {
    const log = vi.fn();
    // toISOString throws a RangeError for an invalid date. That happens before anything is probed
    // or assigned, so the result of the previous test remains and the status isn't pending.
    const now = () => new Date(Number.NaN);
    expect(await runBootDependencyCheck({}, { log, now })).toBeNull();
    expect(log).toHaveBeenCalledWith("dependency check could not run: Invalid time value");
    expect(await caller.status()).toMatchObject({ pending: false });
  });
});

// Both output streams are returned as one text without the final line break, and a nonzero exit
// code gives ok: false instead of an exception.
it.each([
  ["echo out; echo err >&2", { ok: true, output: "out\nerr" }],
  ["echo no; exit 1", { ok: false, output: "no" }],
])("runInstallCommand returns the output of '%s'", async (script, expected) => {
  const command = { command: "/bin/sh", args: ["-c", script], display: "", runnable: true };
  expect(await runInstallCommand(command)).toEqual(expected);
});
