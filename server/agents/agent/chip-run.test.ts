import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { type ChipCard, chipPrintArgs, chipRunProblem, chipSessionArgs, removeChipFile } from "./chip-run.js";

vi.mock("../../lib/self-invocation.js", async (original) => ({
  ...(await original<typeof import("../../lib/self-invocation.js")>()),
  hasCliCommand: () => true,
}));

let sandbox: Sandbox;
let run: string;
let settings: string;

beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  run = join(sandbox.dataDir, "chip-runs", "run-1");
  mkdirSync(run, { recursive: true });
  settings = join(sandbox.dataDir, "chip-settings");
});

const draft = "mcp__gmail_drafts__create_draft";
const chip = (more: Partial<ChipCard> = {}): ChipCard => ({
  chipId: "chip",
  tools: ["Read"],
  addDirs: [run],
  isolation: "worktree",
  ...more,
});

describe("chipRunProblem", () => {
  it.each<[string, () => Partial<ChipCard>, string | null]>([
    ["a chip", () => ({}), null],
    ["a chip with an empty list of repositories", () => ({ repos: [] }), null],
    ["no chip", () => ({ chipId: undefined, tools: undefined, isolation: "direct" }), null],
    ["lost tools", () => ({ tools: undefined }), "This chip card has lost its tools. Start the chip again."],
    ["another tool", () => ({ tools: ["Read", "Bash"] }), "Chips can't use that tool yet."],
    ["another folder", () => ({ addDirs: [`${run}/../../projects`] }), "This chip run's folder isn't valid."],
    [
      "a folder that is gone",
      () => ({ addDirs: [`${run}0`] }),
      "This chip run's files are gone. Start the chip again.",
    ],
    ["the checkout", () => ({ isolation: "direct" }), "A chip run has to start in a worktree of its own."],
    ["several repositories", () => ({ repos: ["api"] }), "A chip run has to start in a worktree of its own."],
  ])("checks %s", async (_, more, problem) => {
    expect(await chipRunProblem(chip(more()))).toBe(problem);
  });
});

describe("the flags of a chip", () => {
  it("restrict a card's agent, under both paths of a linked data directory", async () => {
    const real = `${sandbox.dataDir}-real`;
    renameSync(sandbox.dataDir, real);
    symlinkSync(real, sandbox.dataDir);
    const target = { source: "site", taskId: "abcde" };
    const args = await chipSessionArgs(chip({ tools: ["Read", draft] }), target);
    expect(args).toEqual([
      ...["--restricted", "--settings", join(settings, "abcde.json")],
      ...["--tools", `Read,${draft}`, "--allowedTools", `Read,${draft}`, "--strict-mcp-config"],
      ...["--mcp-config", join(settings, "abcde.mcp.json"), "--add-dir", run],
    ]);
    const written = JSON.parse(readFileSync(join(settings, "abcde.json"), "utf8"));
    expect(Object.keys(written)).toEqual(["hooks", "permissions", "skillOverrides", "cleanupPeriodDays"]);
    const { deny } = written.permissions;
    for (const folder of [sandbox.dataDir, real]) {
      expect(deny).toContain(`Read(/${folder}/config.json*)`);
      expect(deny).toContain(`Edit(/${folder}/chip-runs/run-1/**)`);
    }
    const signIn = `Read(/${sandbox.claudeConfigDir}/**)`;
    expect(deny).toEqual(expect.arrayContaining(["Read(~/.ssh/**)", signIn, "WebFetch(domain:*.local)"]));
    const { mcpServers } = JSON.parse(readFileSync(join(settings, "abcde.mcp.json"), "utf8"));
    expect(Object.keys(mcpServers)).toEqual(["gmail_drafts"]);
    expect(mcpServers.gmail_drafts.args.at(-1)).toBe("gmail-draft-mcp");
  });

  it("are refused for forbidden tools and folders, before anything is written", async () => {
    const target = { source: "site", taskId: "abcde" };
    expect(await chipSessionArgs(chip({ tools: undefined }), target)).toBeNull();
    await expect(chipSessionArgs(chip({ tools: ["Bash"] }), target)).rejects.toThrow(
      "Chips can't use that tool",
    );
    await expect(chipPrintArgs("run-1", [draft], run)).rejects.toThrow("acts on an account");
    await expect(chipPrintArgs("run-1", ["Read"], sandbox.home)).rejects.toThrow("folder isn't valid");
    expect(existsSync(settings)).toBe(false);
    expect(await chipPrintArgs("run-1", ["Read"], run)).not.toContain("--mcp-config");
  });
});

describe("removeChipFile", () => {
  it("removes nothing outside of its folder, whatever the name or a link says", async () => {
    const kept = join(sandbox.root, "kept");
    mkdirSync(kept);
    writeFileSync(join(kept, "a.json"), "");
    symlinkSync(kept, settings);
    await removeChipFile("chip-settings", "a.json");
    for (const name of ["../projects", "..", "", "a/b"]) await removeChipFile("chip-runs", name);
    symlinkSync(kept, join(sandbox.dataDir, "chip-runs", "link"));
    await removeChipFile("chip-runs", "link");
    expect([existsSync(join(kept, "a.json")), existsSync(run)]).toEqual([true, true]);
    await removeChipFile("chip-runs", "run-1");
    expect(readdirSync(join(sandbox.dataDir, "chip-runs"))).toEqual([]);
  });
});
