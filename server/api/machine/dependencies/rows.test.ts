/*
 * Tests the way from a probe to what the user reads: rows, remedies, the summary, refusals to
 * install, the record with its log lines, and the merged Windows PATH. No machine is probed,
 * because the row tests start from one complete set of facts and change a few fields. Lists of ids
 * are compared in order, so moving a row breaks them.
 */
import { describe, expect, it } from "vitest";
import { pickInstallCommand } from "./install-commands.js";
import type { DependencyProbe } from "./probe.js";
import { dependencyLogLines, diffAgainstRecord, recordFromResults } from "./record.js";
import { assessDependencies, type DependencyRow, overallLevel, summarizeDependencies } from "./rows.js";
import { mergeWindowsPath } from "./windows-path.js";

/**
 * Every Linux row is ok with these facts. Fields that Linux doesn't use, such as brew and jq, are
 * true as well, so a test can switch the platform without adding failures for them. Only
 * session-persistence still fails on Windows.
 */
const complete: DependencyProbe = {
  platform: "linux",
  packageManager: "apt",
  tmux: true,
  gh: true,
  claudeCli: true,
  git: true,
  gitAuthor: true,
  node: true,
  npx: true,
  python3: true,
  brew: true,
  gitBash: true,
  jq: true,
  staleNpxMcps: [],
  harnessBundled: true,
  harnessInstalled: true,
  harnessOptedOut: false,
  ghAuthed: true,
  showcaseEnabled: false,
  chromeDevtoolsMcp: true,
  rirorazMcp: true,
  hasCloud: true,
  brainReachable: true,
  stateDirWritable: true,
  versions: { git: "git version 2.39.5" },
};
/**
 * Merges one level deep, so a test that passes versions replaces the whole object.
 */
const assess = (more: Partial<DependencyProbe>) => assessDependencies({ ...complete, ...more });
const rowOf = (id: string, more: Partial<DependencyProbe>) => assess(more).find((row) => row.id === id);
const idsOf = (more: Partial<DependencyProbe>) => assess(more).map(({ id }) => id);

describe("assessDependencies", () => {
  it("reports no problem on a complete machine", () => {
    const rows = assess({});
    expect([overallLevel(rows), summarizeDependencies(rows)]).toEqual([
      "ok",
      "Everything Plenara needs is installed and configured.",
    ]);
    // The version is joined by the row's id, and an ok row has neither consequence nor remedy.
    expect(rows[0]).toEqual({ id: "git", label: "git", level: "ok", version: "git version 2.39.5" });
  });

  it("only checks what each system needs", () => {
    // There is no cf-token row, because showcaseEnabled is false unless a test sets it.
    expect(idsOf({ platform: "linux" })).toEqual(
      "git git-author claude state-dir node npx chrome-devtools riroraz brain python3 tmux harness gh".split(
        " ",
      ),
    );
    expect(idsOf({ platform: "darwin", showcaseEnabled: true })).toEqual(
      "git git-author claude state-dir node npx chrome-devtools riroraz brain python3 brew tmux harness cf-token gh".split(
        " ",
      ),
    );
    // The mcp-npx row needs at least one stale server. With the empty list of the complete machine
    // it would be left out.
    const windows: Partial<DependencyProbe> = { platform: "win32", staleNpxMcps: ["context7"] };
    expect(idsOf(windows)).toEqual(
      (
        "git git-author claude git-bash jq state-dir node npx chrome-devtools mcp-npx riroraz brain python3 " +
        "session-persistence harness gh"
      ).split(" "),
    );
    expect(rowOf("mcp-npx", windows)?.remedy).toBe(
      "claude mcp remove context7 --scope user, then restart Plenara.",
    );
    // Only the harness needs jq, so the row goes away with it.
    expect(idsOf({ platform: "win32", harnessOptedOut: true })).not.toContain("jq");
  });

  // Each case names what is offered, the check, the changed facts and the expected remedy. The
  // first three remedies come from remedyFor and replace the row's own words. In the others
  // remedyFor returns null, so the row's words stay.
  it.each<[string, string, Partial<DependencyProbe>, string]>([
    ["a package manager's command", "git", { git: false }, "sudo apt-get install -y git"],
    [
      "Homebrew's form for the agent",
      "claude",
      { claudeCli: false, packageManager: "brew" },
      "brew install --cask claude-code",
    ],
    [
      "the way to Homebrew",
      "git",
      { git: false, platform: "darwin", packageManager: null },
      "Install Homebrew from https://brew.sh, then the commands above will work.",
    ],
    [
      "words where no package exists",
      "claude",
      { claudeCli: false },
      "Install the Claude Code CLI and sign in.",
    ],
    ["the sign-in for a tool that is there", "gh", { ghAuthed: false }, "Run `gh auth login`."],
    [
      "the command of the MCP server",
      "chrome-devtools",
      { chromeDevtoolsMcp: false },
      expect.stringMatching(
        /^claude mcp add --scope user chrome-devtools -- sh -c '.+' \S+ chrome-devtools-mcp@latest/,
      ),
    ],
    [
      "the last error of the harness",
      "harness",
      { harnessInstalled: false, harnessError: "no network" },
      expect.stringMatching(/^no network Run `plenara harness install`/),
    ],
  ])("offers %s", (_, id, more, remedy) => {
    expect(rowOf(id, more)?.remedy).toEqual(remedy);
  });

  // The exact match also proves that the row has no consequence or remedy.
  it("accepts that a user doesn't want the harness", () => {
    expect(rowOf("harness", { harnessInstalled: false, harnessOptedOut: true })).toEqual({
      id: "harness",
      label: "Team harness (turned off in config.json)",
      level: "ok",
    });
  });

  it("doesn't report missing team tools to a user without a team", () => {
    // Four of the five failures. The harness below is the fifth.
    const lacks = { chromeDevtoolsMcp: false, rirorazMcp: false, brainReachable: false, gh: false };
    const report = (hasCloud: boolean) => {
      const rows = assess({ ...lacks, harnessInstalled: false, hasCloud });
      // The record is made from the same rows, so nothing counts as newly missing and the log
      // lists plain failures only.
      const diff = diffAgainstRecord(recordFromResults(null, rows, ""), rows);
      return [summarizeDependencies(rows), dependencyLogLines(rows, diff, false).length];
    };
    // The five rows are still degraded, but all are marked isForTeams, which the summary and the
    // log skip.
    expect(report(false)).toEqual(["Everything Plenara needs is installed and configured.", 0]);
    // Five rows with two log lines each, the problem and its fix, make 10.
    expect(report(true)).toEqual([expect.stringMatching(/^5 degrading — /), 10]);
    // The rows for git-bash and jq are marked for teams, but session-persistence isn't, so it
    // alone remains.
    const windows = assess({ platform: "win32", gitBash: false, jq: false, hasCloud: false });
    expect(summarizeDependencies(windows)).toBe("1 degrading — Session persistence");
  });

  it("sums up the problems in one line", () => {
    // Without git there is no git-author row, so git counts once.
    const rows = assess({ git: false, tmux: false, python3: false });
    expect([overallLevel(rows), summarizeDependencies(rows)]).toEqual([
      "blocked",
      "1 blocking, 2 degrading — git, python3, tmux",
    ]);
    // A count of zero is left out instead of shown as "0 blocking".
    expect(summarizeDependencies(assess({ tmux: false }))).toBe("1 degrading — tmux");
  });
});

// Each case meets a different refusal. The failing list holds git and brain, so node is refused
// although Homebrew has a package for it.
it.each([
  [
    "git",
    "apt",
    "sudo apt-get install -y git needs sudo, which cannot be run from here. Run it in a terminal.",
  ],
  ["git", null, "This machine has no supported package manager."],
  ["brain", "brew", "No package installs brain with brew."],
  ["node", "brew", "node is not failing, so there is nothing to install."],
] as const)("pickInstallCommand refuses %s with %s", (id, manager, sentence) => {
  // A string passed to toThrow only has to occur in the message.
  expect(() => pickInstallCommand(id, manager, [{ id: "git" }, { id: "brain" }])).toThrow(sentence);
});

describe("the record", () => {
  const ok: DependencyRow = { id: "git", label: "git", level: "ok" };
  const missing: DependencyRow = {
    ...ok,
    level: "blocked",
    consequence: "Nothing works.",
    remedy: "Install it.",
  };
  const first = recordFromResults(null, [ok], "2030-01-01T10:00:00.000Z");
  // Git is blocked here, so its lastSeenOk is carried over from the first record.
  const second = recordFromResults(first, [missing], "2030-01-02T10:00:00.000Z");
  const linesOf = (record: typeof first, rows: DependencyRow[]) =>
    dependencyLogLines(rows, diffAgainstRecord(record, rows), false);

  it("stores when something last worked", () => {
    expect(second.checks.git).toEqual({ level: "blocked", lastSeenOk: "2030-01-01T10:00:00.000Z" });
    // Without an earlier record there is no time to carry over.
    expect(recordFromResults(null, [missing], "t").checks.git?.lastSeenOk).toBeNull();
  });

  // The first record has git as ok, the second as blocked, so the four cases cover each change
  // between working and failing. Only a tool that has just gone missing gets the date, cut to the
  // day.
  it.each<[string, typeof first, DependencyRow[], string[]]>([
    [
      "what went missing",
      first,
      [missing],
      ["git has gone missing. It was working on 2030-01-01. Nothing works.", "  Fix: Install it."],
    ],
    ["what still is", second, [missing], ["git (blocked): Nothing works.", "  Fix: Install it."]],
    ["what came back", second, [ok], ["git is available again."]],
    ["nothing new", first, [ok], []],
  ])("logs %s", (_, record, rows, lines) => {
    expect(linesOf(record, rows)).toEqual(lines);
  });
});

// The process's own folders stay first and lose the empty entry. Two registry folders count as
// known, although their case or final backslash differs. %SYSTEMROOT% is found under SystemRoot,
// and the unknown %NONE% stays as written.
it("mergeWindowsPath adds the folders that only the registry has", () => {
  const env = { PATH: "C:\\Git\\cmd;;D:\\x\\", SystemRoot: "C:\\Windows" };
  const registry = "%SYSTEMROOT%\\system32;c:\\git\\CMD\\;%NONE%\\y\r\n---\r\n D:\\x;E:\\new \r\n";
  expect(mergeWindowsPath(env, registry)).toBe(
    "C:\\Git\\cmd;D:\\x\\;C:\\Windows\\system32;%NONE%\\y;E:\\new",
  );
});
