/*
 * Runs the listing, plan, spec and transcript functions on real files, git repositories and
 * worktrees in a sandbox that is opened again before each test. Conversations are written as lines
 * of JSON, in the shape that the readers parse. Several tests call the same function repeatedly
 * with the same arguments while a file changes between the calls, because the functions keep their
 * progress in module-level maps. In those tests the order of writes and calls is part of what is
 * checked.
 */
import { appendFileSync, mkdirSync, unlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { makeRepo, openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { walkFiles } from "../watch/walk-files.js";
import { listAllFiles } from "./all-files.js";
import { sessionBranchInfo } from "./branch-info.js";
import { parseHeading } from "./markdown-heading.js";
import { planProgress } from "./plan-progress.js";
import { detectPlan } from "./plans.js";
import { listSpecs, specGroup } from "./specs.js";
import { lastTranscriptCwd, searchTranscriptFile, transcriptEntryAt } from "./transcript.js";

let sandbox: Sandbox;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
});

/**
 * Creates each file's parent folders first, because writeFileSync fails if a folder is missing.
 */
function fill(folder: string, files: Record<string, string>): void {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
}

describe("the list of all files", () => {
  it("leaves out ignored and deleted files", async () => {
    const repo = await makeRepo({ sandbox, files: { "a b": "", gone: "", ".gitignore": "*.log" } });
    fill(repo, { "new/ü.txt": "", "x.log": "" });
    unlinkSync(join(repo, "gone"));
    // Git prints untracked files before tracked ones, hence this order. The "-z" option keeps "ü"
    // from being quoted and escaped. "gone" is still in the index, so only the list of deleted
    // files removes it.
    expect(await listAllFiles(repo)).toEqual({ paths: ["new/ü.txt", ".gitignore", "a b"], truncated: false });
  });

  it("lists the files on disk if there is no repository, up to a limit", async () => {
    const folder = join(sandbox.root, "plain");
    fill(folder, { "b/c": "", a: "", z: "", "node_modules/x": "" });
    expect(await listAllFiles(folder)).toEqual({ paths: ["a", "z", "b/c"], truncated: false });
    // Calls walkFiles directly, because listAllFiles has a fixed limit and would answer from its
    // cache here. With a limit of 2, the walk has "a" and "z" and reports that "b/c" didn't fit.
    expect(await walkFiles(folder, 2)).toEqual({ paths: ["a", "z"], truncated: true });
  });
});

describe("plans", () => {
  it("finds the plan that the agent used last", async () => {
    const [transcript, folder, plans] = ["t.jsonl", "work", "plans"].map((name) => join(sandbox.root, name));
    if (!transcript || !folder || !plans) throw new Error();
    const use = (name: string, file_path: string) => {
      // This is the shape in which a conversation records the use of a tool. Only the tool's name
      // and file_path matter to detectPlan.
      const content = [{ type: "tool_use", name, input: { file_path } }];
      appendFileSync(transcript, `${JSON.stringify({ type: "assistant", message: { content } })}\n`);
    };
    writeFileSync(transcript, "");
    expect(await detectPlan(transcript, folder, plans)).toBeNull();
    use("Write", join(folder, "docs/plans/a.md"));
    expect(await detectPlan(transcript, folder, plans)).toEqual({ kind: "repo", rel: "docs/plans/a.md" });
    // Only b.md counts as a plan here. c.md is in a subfolder of the plans folder, and notes.txt
    // doesn't end with ".md", so these later calls don't replace it.
    use("Read", join(plans, "b.md"));
    use("Read", join(plans, "sub/c.md"));
    use("Read", join(folder, "docs/plans/notes.txt"));
    expect(await detectPlan(transcript, folder, plans)).toEqual({ kind: "claude", name: "b.md" });
  });

  it("counts checkboxes by heading, except in code", () => {
    // "early" comes before the first heading and goes to "Steps". The box in the code block is
    // skipped. "- [x]" has no space after the bracket, so it is no checkbox and "None" stays
    // empty. That leaves 1 open box and 2 ticked ones.
    const text = "- [ ] early\n# Plan #\n## One\n* [x] a\n1. [X] b\n```\n- [ ] code\n```\n## None\n- [x]";
    expect(planProgress(text)).toEqual({
      title: "Plan",
      done: 2,
      total: 3,
      tasks: [
        { heading: "Steps", done: 0, total: 1 },
        { heading: "One", done: 2, total: 2 },
      ],
    });
  });
});

it("parses a heading with thousands of spaces", () => {
  // The slice removes "# " at the start and " ##" at the end. The many " #" in the middle must
  // stay, because text follows them.
  const line = `# a${" ".repeat(50_000)}b${" #".repeat(50_000)} b ##`;
  expect(parseHeading(line)).toEqual({ level: 1, text: line.slice(2, -3) });
  // "#none" lacks the space after the "#", "## #" consists of markers only, and the "\r" of a
  // Windows line end is trimmed.
  expect([parseHeading("#none"), parseHeading("## #"), parseHeading("### C \r")]).toEqual([
    null,
    { level: 2, text: "" },
    { level: 3, text: "C" },
  ]);
});

describe("specs", () => {
  it.each([
    ["packages/api/CLAUDE.md", "instructions"],
    ["node_modules/x/SPEC.md", null],
    ["SYSTEM-DESIGN-auth.md", "design"],
    [".voxbury/blueprints/shop.md", "design"],
    [".skerrow/memory.md", "memory"],
    ["docs/plans/a.md", "plans"],
    ["specs/a.md", "specs"],
    ["README.md", null],
  ])("%s is in the group %s", (path, group) => {
    expect(specGroup(path)).toBe(group);
  });

  // In specs/a.md the heading comes after other text and has level 2, and still becomes the title.
  // The empty AGENTS.md falls back to its file name.
  it("use their first heading as title", async () => {
    const folder = join(sandbox.root, "specs-of");
    fill(folder, { "specs/a.md": "text\n## The shop ##\n", "AGENTS.md": "" });
    expect(await listSpecs(folder)).toMatchObject([
      { group: "instructions", title: "AGENTS" },
      { group: "specs", title: "The shop" },
    ]);
  });
});

it("finds messages in a conversation", async () => {
  const file = join(sandbox.root, "t.jsonl");
  // Only the user and assistant entries are numbered. The system entry gets no number, while the
  // tool call without words gets 1, so the last message has index 2. The unfinished line at the
  // end of the file is ignored.
  const entries = [
    { type: "user", message: { content: `${"x".repeat(200)} Needle` }, timestamp: "t0", cwd: "/one" },
    { type: "system", message: { content: "needle" } },
    { type: "assistant", message: { content: [{ type: "tool_use" }] }, cwd: "/two" },
    { type: "assistant", message: { content: [{ type: "text", text: "a needle" }] } },
  ];
  writeFileSync(file, `${entries.map((entry) => JSON.stringify(entry)).join("\n")}\n{"cut`);
  const hits = await searchTranscriptFile(file, "NEEDLE", 30);
  // "Needle" starts at 201, so the snippet starts at 201 - 120 = 81. That leaves 119 of the 200
  // "x" and the space. The snippet reaches the end of the text, so no "…" follows.
  expect(hits).toEqual([
    { index: 2, role: "assistant", at: "", snippet: "a needle" },
    { index: 0, role: "user", at: "t0", snippet: `…${"x".repeat(119)} Needle` },
  ]);
  expect(await searchTranscriptFile(file, "NEEDLE", 1)).toEqual(hits.slice(0, 1));
  expect(await transcriptEntryAt(file, 2)).toMatchObject({ text: "a needle" });
  expect(await transcriptEntryAt(file, 9)).toBeNull();
  // The last entry names no folder, so the one before it decides.
  expect(await lastTranscriptCwd(file)).toBe("/two");
  expect(await searchTranscriptFile(join(sandbox.root, "none"), "x", 1)).toEqual([]);
});

it("only reads new messages when a search is repeated", async () => {
  const file = join(sandbox.root, "grows.jsonl");
  const line = (text: string) => `${JSON.stringify({ type: "user", message: { content: text } })}\n`;
  const found = async () => (await searchTranscriptFile(file, "ferry", 3)).map(({ index }) => index);
  writeFileSync(file, line("the ferry") + line("no more"));
  expect(await found()).toEqual([0]);
  // Changes the first line, which the repeated search doesn't read again.
  writeFileSync(file, line("the coach") + line("no more") + line("a ferry"));
  // Index 0 comes from the remembered hits. "the coach" is as long as "the ferry", so the
  // remembered offset still falls on the start of the third line.
  expect(await found()).toEqual([2, 0]);
  // The file is now shorter than the remembered offset, so the search drops its hits and starts
  // again at index 0.
  writeFileSync(file, line("Ferry"));
  expect(await found()).toEqual([0]);
  writeFileSync(file, "");
  expect(await found()).toEqual([]);
});

it("reports the worktree that an agent works in", async () => {
  const tree = join(sandbox.root, "tree");
  const repo = await makeRepo({ sandbox, run: [["worktree", "add", "-q", "-b", "side", tree]] });
  expect(await sessionBranchInfo(repo, null)).toEqual({ branch: "main", worktree: null });
  // Only the worktree's name is compared, because git may print its path with links resolved.
  expect(await sessionBranchInfo(repo, tree)).toMatchObject({ branch: "side", worktree: { name: "tree" } });
});
