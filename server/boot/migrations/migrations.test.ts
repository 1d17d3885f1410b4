import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { git, makeRepo, openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { prepareRuntime } from "../runtime.js";
import { migrateDataDir } from "./migrate-data-dir.js";
import { migrateVidedeData } from "./migrate-videde.js";
import { moveDesignsToBlueprints } from "./move-designs.js";

let sandbox: Sandbox;
let said: string[];
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  said = [];
  vi.spyOn(process.stderr, "write").mockImplementation((text) => {
    said.push(String(text));
    return true;
  });
});

/** Creates files with their folders. A name that ends with "/" is an empty folder. */
function put(root: string, files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(name.endsWith("/") ? join(root, name) : dirname(join(root, name)), { recursive: true });
    if (!name.endsWith("/")) writeFileSync(join(root, name), text);
  }
}

const namesIn = (folder: string) => readdirSync(folder).map((name) => name.replace(/\d{13}$/, "<time>"));

describe("the data directory of the earlier name", () => {
  const old = () => join(sandbox.home, ".orvello");
  const now = () => join(sandbox.home, ".plenara");

  it.each([
    ["when there is none yet", {}, true, 0],
    ["when the new one only has logs", { "logs/": "" }, true, 1],
    ["not when the new one is in use", { "config.json": "{}" }, false, 0],
  ])("is taken over %s", async (_, present, isMoved, stubs) => {
    put(old(), { "folders.json": "[]" });
    if (Object.keys(present).length > 0) put(now(), present);
    await migrateDataDir(old(), now());
    expect([existsSync(join(now(), "folders.json")), existsSync(old())]).toEqual([isMoved, !isMoved]);
    expect(namesIn(sandbox.home).filter((name) => name === ".plenara.stub.bak.<time>")).toHaveLength(stubs);
  });

  it.each([
    ["goes on with its worktrees, sessions and conversations", false],
    ["also does so if the move was interrupted", true],
  ])("%s", async (_, isInterrupted) => {
    const repo = await makeRepo({ sandbox });
    await git(repo, "worktree", "add", "-q", join(old(), "worktrees", "a1"), "-b", "plenara/a1");
    await git(repo, "worktree", "add", "-q", join(old(), "worktrees", "several", "shop"), "-b", "plenara/b");
    const sessions = { a1: { workspacePath: `${old()}/worktrees/a1` } };
    const conversations = join(sandbox.claudeConfigDir, "projects");
    put(old(), { "projects/site/sessions.json": JSON.stringify(sessions), "projects/b/sessions.json": "{}" });
    put(conversations, {
      "-root--orvello-worktrees-a1/": "",
      "-root--orvello-b/": "",
      "-root--plenara-b/": "",
    });
    const untouched = statSync(join(old(), "projects/b/sessions.json")).mtimeMs;

    if (isInterrupted) {
      // A server that is killed right after the move leaves this behind.
      put(old(), { ".moving": "", "config.json": "{}" });
      renameSync(old(), now());
    }
    await migrateDataDir(old(), now());
    expect(existsSync(join(now(), ".moving"))).toBe(false);
    const worktree = join(now(), "worktrees", "a1");
    const known = await git(repo, "worktree", "list", "--porcelain");
    for (const path of [worktree, join(now(), "worktrees", "several", "shop")]) {
      expect(known).toContain(`worktree ${path}\n`);
    }
    expect(readFileSync(join(now(), "projects/site/sessions.json"), "utf8")).toContain(worktree);
    expect(statSync(join(now(), "projects/b/sessions.json")).mtimeMs).toBe(untouched);
    expect(readdirSync(conversations).sort()).toEqual([
      "-root--orvello-b",
      "-root--plenara-b",
      "-root--plenara-worktrees-a1",
    ]);
    expect(said.at(-1)).toBe("Plenara: rewrote 1 Claude conversation dir name\n");
  });

  it("includes a repository inside the directory, with that repository's worktrees", async () => {
    await makeRepo({ sandbox, at: join(old(), "cowork-repo") });
    const add = ["worktree", "add", "-q", join(old(), "worktrees", "a1"), "-b", "plenara/a1"];
    await git(join(old(), "cowork-repo"), ...add);
    const meta = { name: "Cowork", repoPath: join(old(), "cowork-repo") };
    put(old(), { "projects/cowork/meta.json": JSON.stringify(meta) });
    await migrateDataDir(old(), now());
    const stored = JSON.parse(readFileSync(join(now(), "projects/cowork/meta.json"), "utf8"));
    expect(stored).toEqual({ ...meta, repoPath: join(now(), "cowork-repo") });
    expect(await git(join(now(), "worktrees", "a1"), "branch", "--show-current")).toBe("plenara/a1");
    const known = await git(stored.repoPath, "worktree", "list", "--porcelain");
    expect(known).toContain(`worktree ${join(now(), "worktrees", "a1")}\n`);
  });

  it("isn't moved if the user has chosen another folder", async () => {
    put(old(), { "config.json": "{}" });
    await prepareRuntime();
    expect(existsSync(join(old(), "config.json"))).toBe(true);
  });
});

it.each([
  ["moves if there are no blueprints yet", { "tmp-images/a.png": "" }, true],
  ["stays if there are blueprints", { "b.json": "{}" }, false],
])("the folder of designs %s", async (_, present, isMoved) => {
  const [designs, blueprints] = [join(sandbox.dataDir, "designs"), join(sandbox.dataDir, "blueprints")];
  put(designs, { "a.json": "{}" });
  put(blueprints, present);
  await moveDesignsToBlueprints(designs, blueprints);
  expect(existsSync(join(blueprints, "a.json"))).toBe(isMoved);
  expect(namesIn(sandbox.dataDir).includes("blueprints.stub.bak.<time>")).toBe(isMoved);
});

it.each([
  ["moves", {}, "moved", 0],
  ["moves in the place of an empty folder", { "focus/sessions/": "" }, "moved", 1],
  ["is never mixed with sessions of today", { "focus/sessions/b/session.json": "{}" }, "both-exist", 0],
] as const)("Videde's data %s", async (_, present, outcome, stubs) => {
  const leftOver = "buffers/__videde__a.buf";
  put(sandbox.dataDir, { "videde/sessions/a/session.json": "{}", [leftOver]: "", ...present });
  expect(await migrateVidedeData(sandbox.dataDir)).toBe(outcome);
  expect(existsSync(join(sandbox.dataDir, "focus/sessions/a"))).toBe(outcome === "moved");
  expect(namesIn(sandbox.dataDir).filter((name) => name === "focus.stub.bak.<time>")).toHaveLength(stubs);
  expect(existsSync(join(sandbox.dataDir, leftOver))).toBe(false);
  expect(await migrateVidedeData(sandbox.dataDir)).toBe(outcome === "moved" ? "none" : outcome);
});
