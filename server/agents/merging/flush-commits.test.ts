import { readFileSync } from "node:fs";
import { open } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { git } from "../../../test/bench/index.js";
import { commit, makeCard, nothingSynced } from "./card.fixture.js";
import { mergeAndCleanWorktree } from "./merge-back.js";

it("flushes an agent's new commits before the base moves", async () => {
  const { repo, worktree } = await makeCard();
  const main = join(repo, ".git/refs/heads/main");
  const before = readFileSync(main, "utf8");
  await commit(worktree, { "new.txt": "new" });

  const file = await open(main);
  const sync = vi.spyOn(Object.getPrototypeOf(file), "sync");
  await file.close();
  const bases: string[] = [];
  sync.mockImplementation(async () => void bases.push(readFileSync(main, "utf8")));
  const syncedKeys = nothingSynced;
  const result = await mergeAndCleanWorktree(repo, worktree, "card", "main", { syncedKeys });
  vi.restoreAllMocks();
  expect(result).toMatchObject({ kind: "landed", landedOn: "main" });
  // Three objects: the commit, its folder and its file.
  expect(bases.filter((base) => base === before)).toHaveLength(3);
});

it("doesn't fetch the missing files of a partial clone", async () => {
  const { repo } = await makeCard({ files: { "a.txt": "1" } });
  await git(repo, "config", "uploadpack.allowFilter", "true");
  const clone = join(repo, "../clone");
  await git(repo, "clone", "--quiet", "--filter=blob:none", `file://${repo}`, clone);
  for (const text of ["2", "3"]) await commit(repo, { "a.txt": text });
  await git(clone, "fetch", "--quiet");
  const worktree = join(clone, "../task");
  await git(clone, "worktree", "add", "--quiet", "-b", "plenara/task", worktree, "origin/main");
  await commit(worktree, { "new.txt": "new" });
  const options = { syncedKeys: nothingSynced, syncBase: false, push: false };
  expect(await mergeAndCleanWorktree(clone, worktree, "task", "main", options)).toMatchObject({
    kind: "landed",
    landedOn: "main",
  });
  const missing = await git(clone, "rev-list", "--objects", "--missing=print", "main");
  expect(missing.split("\n").filter((line) => line.startsWith("?"))).toHaveLength(1);
});
