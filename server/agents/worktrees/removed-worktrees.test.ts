import { chmod, mkdir, readdir, readFile, realpath, rename, statfs, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { expect, it, vi } from "vitest";
import { fileSandbox, git, makeRepo } from "../../../test/bench/index.js";
import { runProcess } from "../../lib/process/run-process.js";
import { getRemovedWorktreesDir } from "../../store/paths.js";
import { agentProjectDir } from "../conversation/find-conversation.js";
import { isThere, makeCard, write } from "../merging/card.fixture.js";
import { placeFiles } from "../session/workspace-files.js";
import { removeEmptyCardFolder } from "./card-folder.js";
import { removeWorktree } from "./remove-worktree.js";
import {
  clearRemovedWorktrees,
  findKeptFiles,
  moveToRemoved,
  undoInterruptedRemovals,
} from "./removed-worktrees.js";
import { areWorktreesDisconnected } from "./worktrees-folder.js";

vi.mock("node:fs/promises", async (original) => {
  const real = await original<typeof import("node:fs/promises")>();
  return { ...real, rename: vi.fn(real.rename), statfs: vi.fn(real.statfs) };
});

const DAY_MS = 24 * 60 * 60_000;
const RESULTS = ["m\uFFFD.pdf", "offer.pdf"];
const cardId = "a1b2c";
const NOBODY = 65_534;

async function filesIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries.flatMap((entry) => (entry.isFile() ? [entry.name] : [])).sort();
}

/** Replaces a program with a script. */
function installProgram(name: string, script: string): Promise<void> {
  return writeFile(join(fileSandbox().binDir, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
}

it("deletes a removed worktree's caches at once, other generated files after some days, and its results never", async () => {
  const { repo, worktree } = await makeCard({ files: { ".gitignore": "node_modules\nbuild/\n*.pdf\n" } });
  await write(worktree, { "node_modules/a/x.js": "", "build/outputs/app.aab": "", "out/offer.pdf": "" });
  // The name of this file isn't valid UTF-8.
  await writeFile(
    Buffer.concat([Buffer.from(`${worktree}/m`), Buffer.from([0xfc]), Buffer.from(".pdf")]),
    "",
  );
  expect(await removeWorktree({ repo, path: worktree, cardId })).toMatchObject({ isRemoved: true });
  expect(await isThere(worktree)).toBe(false);
  // This only works if git no longer lists the worktree.
  await git(repo, "branch", "--delete", "plenara/card");
  const removedPath = join(getRemovedWorktreesDir(), cardId);
  await expect.poll(() => isThere(join(removedPath, "node_modules"))).toBe(false);
  await clearRemovedWorktrees();
  expect(await filesIn(removedPath)).toEqual([".gitignore", "app.aab", ...RESULTS]);
  for (const days of [4, 400]) {
    await clearRemovedWorktrees(Date.now() + days * DAY_MS);
    expect(await filesIn(removedPath)).toEqual(RESULTS);
  }
});

it("keeps a folder with many files completely, because a database needs its empty folders", async () => {
  const { repo, worktree } = await makeCard({ files: { ".gitignore": "pgdata/\nnode_modules\n" } });
  const tables = Array.from({ length: 600 }, (_, index) => [`pgdata/base/${index}`, ""]);
  await write(worktree, { ...Object.fromEntries(tables), "node_modules/a.js": "" });
  await mkdir(join(worktree, "pgdata/pg_notify"));
  await removeWorktree({ repo, path: worktree, cardId: "e5f6a" });
  const removedPath = join(getRemovedWorktreesDir(), "e5f6a");
  await expect.poll(() => isThere(join(removedPath, "node_modules"))).toBe(false);
  await clearRemovedWorktrees(Number.POSITIVE_INFINITY);
  expect(await readdir(removedPath)).toEqual(["pgdata"]);
  expect((await readdir(join(removedPath, "pgdata"))).sort()).toEqual(["base", "pg_notify"]);
});

it("treats files that an agent mentioned in an answer as results, even among generated files", async () => {
  const { repo, worktree } = await makeCard({ files: { ".gitignore": "build/\n.env.local\n" } });
  const results = ["build/ios/App.xcarchive/", "build/outputs/app.aab", "build/outputs/mapping.txt"];
  await write(worktree, {
    "build/ios/App.xcarchive/Info.plist": "",
    "build/outputs/app.aab": "",
    "build/outputs/mapping.txt": "",
    "build/x.o": "",
    "build/log.txt": "",
    ".env.local": "KEY=1",
  });
  await write(repo, { ".env.local": "KEY=1" });
  await placeFiles(worktree, ["MAIL.md"], (place) => place("MAIL.md", "Please release it."));
  const said = [
    ["assistant", "I look at build/log.txt first."],
    ["assistant", "As MAIL.md asks, the archive is build/ios/App.xcarchive. I copied .env.local for it."],
    ["user", "And for Android?"],
    ["assistant", `It is build/outputs/app.aab—with [the symbols](${worktree}/build/outputs/mapping.txt).`],
  ];
  const lines = said.map(([type, text]) => ({
    type,
    message: { role: type, content: [{ type: "text", text }] },
  }));
  await write(await agentProjectDir(worktree), {
    "1.jsonl": lines.map((line) => JSON.stringify(line)).join("\n"),
  });
  await removeWorktree({ repo, path: worktree, cardId: "b2c3d" });
  expect(await findKeptFiles("b2c3d")).toEqual([
    { path: join(getRemovedWorktreesDir(), "b2c3d"), files: results },
  ]);
});

it("keeps a screenshot that an agent mentioned next to the worktrees of several repositories", async () => {
  const folder = join(fileSandbox().worktreeDir, "shop-b3c4d");
  await write(folder, { ".playwright-mcp/cart.png": "", ".playwright-mcp/menu.png": "" });
  const message = { role: "assistant", content: "The cart now looks like .playwright-mcp/cart.png" };
  await write(await agentProjectDir(folder), { "1.jsonl": JSON.stringify({ type: "assistant", message }) });
  expect(await removeEmptyCardFolder(folder)).toEqual([]);
  expect(await findKeptFiles("b3c4d")).toMatchObject([{ files: [".playwright-mcp/cart.png"] }]);
});

it("keeps only the results of the oldest removed worktrees if all together take up too much space", async () => {
  const { repo, worktree } = await makeCard({ files: { ".gitignore": "build/\n*.pdf\n" } });
  await installProgram("du", "echo 3000000");
  const left = async (id: string) => filesIn(join(getRemovedWorktreesDir(), id));
  for (const id of ["c3d4e", "d4e5f"]) {
    if (id === "d4e5f") await git(repo, "worktree", "add", "--quiet", worktree, "plenara/card");
    await write(worktree, { "build/app.aab": "", "offer.pdf": "" });
    await removeWorktree({ repo, path: worktree, cardId: id });
  }
  await expect.poll(() => left("c3d4e")).toEqual(["offer.pdf"]);
  expect(await left("d4e5f")).toContain("app.aab");
});

it("measures a removed worktree once, and not again whenever another one is removed", async () => {
  const { repo, worktree } = await makeCard();
  const log = join(fileSandbox().tmpDir, "measured");
  await installProgram("du", `echo "$2" >> '${log}'; echo 3000000`);
  const measured = async () => (await readFile(log, "utf8").catch(() => "")).split("\n");
  const paths = ["c5d6e", "d6e7f"].map((id) => join(getRemovedWorktreesDir(), id));
  for (const path of paths) {
    if (path !== paths[0]) await git(repo, "worktree", "add", "--quiet", worktree, "plenara/card");
    await removeWorktree({ repo, path: worktree, cardId: basename(path) });
    await expect.poll(measured).toContain(path);
  }
  expect((await measured()).filter((path) => path === paths[0])).toHaveLength(1);
});

it("never lets removed worktrees take up more space than is still free", async () => {
  const { repo, worktree } = await makeCard({ files: { ".gitignore": "build/\n*.pdf\n" } });
  await write(worktree, { "build/app.aab": "", "offer.pdf": "" });
  await removeWorktree({ repo, path: worktree, cardId: "f6a7b" });
  const removedPath = join(getRemovedWorktreesDir(), "f6a7b");
  await clearRemovedWorktrees();
  expect(await filesIn(removedPath)).toContain("app.aab");
  vi.mocked(statfs).mockResolvedValue({ bavail: 1, bsize: 1024 } as never);
  await clearRemovedWorktrees();
  vi.mocked(statfs).mockReset();
  expect(await filesIn(removedPath)).toEqual(["offer.pdf"]);
});

it("still knows a card's results after their disk was disconnected for a while", async () => {
  const { repo, worktree } = await makeCard({ files: { ".gitignore": "*.pdf\n" } });
  await write(worktree, { "offer.pdf": "" });
  await removeWorktree({ repo, path: worktree, cardId: "a7b8c" });
  await clearRemovedWorktrees();
  // Every start of the server does this, so that it recognises the folder later.
  await areWorktreesDisconnected();
  const worktrees = dirname(getRemovedWorktreesDir());
  await rename(worktrees, `${worktrees}-away`);
  await clearRemovedWorktrees(Number.POSITIVE_INFINITY);
  await rename(`${worktrees}-away`, worktrees);
  expect(await findKeptFiles("a7b8c")).toMatchObject([{ files: ["offer.pdf"] }]);
});

it("keeps files that were written at the last moment, even in a project with submodules", async () => {
  const add = ["submodule", "--quiet", "add", await makeRepo(), "libs/ui"];
  const { repo, worktree } = await makeCard({ run: [add, "commit -qm Lib"] });
  await git(worktree, "submodule", "--quiet", "update", "--init");
  const move = vi.mocked(rename).getMockImplementation();
  vi.mocked(rename).mockImplementation(async (from, to) => {
    if (from === worktree) await write(worktree, { "late.txt": "" });
    await move?.(from, to);
  });
  await removeWorktree({ repo, path: worktree, cardId: "b8c9d" });
  expect(await findKeptFiles("b8c9d")).toMatchObject([{ files: ["late.txt"] }]);
});

it("keeps a worktree forever if its removal was interrupted and its old path is in use again", async () => {
  const { worktree } = await makeCard();
  const removedPath = await moveToRemoved(worktree, "d0e1f");
  await write(worktree, { "new.txt": "" });
  await undoInterruptedRemovals();
  await clearRemovedWorktrees(Number.POSITIVE_INFINITY);
  expect(await findKeptFiles("d0e1f")).toEqual([{ path: removedPath, files: await readdir(removedPath) }]);
});

it("keeps a worktree that can't be moved away, and reports its results", async () => {
  const { repo, worktree } = await makeCard({ files: { ".gitignore": "*.pdf\n" } });
  await write(worktree, { "offer.pdf": "" });
  const move = vi.mocked(rename).getMockImplementation();
  vi.mocked(rename).mockImplementation(async (from, to) => {
    if (from === worktree) throw new Error("EROFS: read-only file system");
    await move?.(from, to);
  });
  expect(await removeWorktree({ repo, path: worktree, cardId: "e0f1a" })).toMatchObject({
    isRemoved: false,
    files: ["offer.pdf"],
  });
  expect(await isThere(join(worktree, "offer.pdf"))).toBe(true);
});

it("keeps a worktree while something else is mounted in it", async () => {
  const { repo, worktree } = await makeCard({ files: { ".gitignore": "live/\n" } });
  await write(worktree, { "live/index.html": "" });
  const mount = join(await realpath(worktree), "live");
  await installProgram("mount", `echo 'me@host:/www on ${mount} type fuse.sshfs (rw)'`);
  for (const isCompletion of [true, false])
    expect(await removeWorktree({ repo, path: worktree, cardId, isCompletion })).toMatchObject({
      isRemoved: false,
      files: ["live/"],
    });
  expect(await isThere(join(mount, "index.html"))).toBe(true);
});

it("deletes write-protected caches as well", async () => {
  const { repo, worktree } = await makeCard({ files: { ".gitignore": ".cache/\n" } });
  await write(worktree, { ".cache/go/a@v1/a.go": "" });
  await chmod(join(worktree, ".cache/go/a@v1"), 0o555);
  // Run as another account, because root may delete protected files.
  const isRoot = process.geteuid?.() === 0;
  if (isRoot) await runProcess("chown", ["-R", String(NOBODY), fileSandbox().root]);
  if (isRoot) process.seteuid?.(NOBODY);
  try {
    await removeWorktree({ repo, path: worktree, cardId: "f1a2b" });
    await clearRemovedWorktrees(Number.POSITIVE_INFINITY);
    expect(await isThere(join(getRemovedWorktreesDir(), "f1a2b"))).toBe(false);
  } finally {
    if (isRoot) process.seteuid?.(0);
  }
});
