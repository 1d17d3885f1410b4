import { mkdir, readdir, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { defaultConfig } from "../../../../common/records/default-config.js";
import { git, makeRepo, openSandbox, type Sandbox } from "../../../../test/bench/index.js";
import { createServerContext } from "../../../boot/create-server-context.js";
import type { ServerContext } from "../../context.js";
import { projectRouter } from "../router.js";

let sandbox: Sandbox;
let ctx: ServerContext;
let project: ReturnType<typeof projectRouter.createCaller>;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  project = projectRouter.createCaller(ctx);
  vi.spyOn(console, "error").mockReturnValue();
});

it("deletes the merged branches of cards without a worktree, and no others", async () => {
  const repo = await makeRepo({
    run: [
      ...["branch plenara/merged", "branch plenara/a/b", "branch other", "checkout --quiet -b plenara/work"],
      ...["commit --quiet --allow-empty --message=x", "checkout --quiet main"],
      `worktree add --quiet -b plenara/held ${join(sandbox.worktreeDir, "held")}`,
    ],
  });
  await mkdir(join(sandbox.worktreeDir, "finished/abc12"), { recursive: true });
  await ctx.registry.add(repo, "Shop");
  await ctx.registry.add("", "Browsed");
  await ctx.registry.add("/none", "Gone");
  const hooked = await makeRepo({ run: ["branch plenara/merged"] });
  await writeFile(join(hooked, ".git/hooks/reference-transaction"), "#!/bin/sh\n", { mode: 0o755 });
  await ctx.registry.add(hooked, "Hooked");

  expect(await project.scanStaleGit()).toEqual({
    ...{ worktrees: 1, taskBranches: 4, orphanBranches: 3 },
    unread: [],
  });
  expect(await project.reclaimStaleBranches()).toEqual({
    deleted: 1,
    keptUnmerged: 1,
    sample: ["Shop: plenara/work"],
    notAllowed: ["Hooked"],
    unread: [],
  });
  expect((await git(repo, "for-each-ref", "--format=%(refname:short)", "refs/heads")).split("\n")).toEqual([
    ...["main", "other", "plenara/a/b", "plenara/held", "plenara/work"],
  ]);
  expect(await git(hooked, "branch", "--list", "plenara/*")).toContain("merged");
});

it("keeps a card's branch if only a detached HEAD has its commits, too", async () => {
  const run = ["checkout --quiet -b plenara/work", "commit --quiet --allow-empty --message=x"];
  const repo = await makeRepo({ run: [...run, "checkout --quiet --detach", "branch plenara/merged main"] });
  await ctx.registry.add(repo, "Shop");
  expect(await project.reclaimStaleBranches()).toMatchObject({ deleted: 1, sample: ["Shop: plenara/work"] });
});

it("keeps a branch that was pushed, but never merged", async () => {
  const repo = await makeRepo({
    origin: true,
    run: [
      ...["checkout --quiet -b plenara/work", "commit --quiet --allow-empty --message=x"],
      ...["push --quiet -u origin plenara/work", "checkout --quiet main"],
    ],
  });
  await ctx.registry.add(repo, "Shop");
  expect(await project.reclaimStaleBranches()).toMatchObject({ deleted: 0, keptUnmerged: 1 });
  expect(await git(repo, "branch", "--list", "plenara/*")).toContain("plenara/work");
});

it("deletes old conflict copies of memory files, in repositories and worktrees", async () => {
  const repo = await makeRepo();
  await ctx.registry.add(repo, "Shop");
  const worktree = join(sandbox.worktreeDir, "abc12");
  const daysAgo = async (folder: string, name: string, days: number) => {
    await mkdir(join(folder, ".skerrow"), { recursive: true });
    const path = join(folder, ".skerrow", name);
    await writeFile(path, "12345");
    const time = Date.now() / 1000 - days * 86_400;
    await utimes(path, time, time);
  };
  await daysAgo(repo, "a.conflict.1.md", 8);
  await daysAgo(repo, "b.conflict.1.md", 6);
  await daysAgo(repo, "c.conflict.1.md", -8);
  await daysAgo(repo, "memory.md", 8);
  await daysAgo(worktree, "d.conflict.1.md", 8);
  expect(await project.scanBrainConflicts()).toEqual({
    totalFound: 4,
    reclaimable: 2,
    bytes: 10,
    sample: ["Shop: .skerrow/a.conflict.1.md", "worktree abc12: .skerrow/d.conflict.1.md"],
  });
  expect(await project.reclaimBrainConflicts({ minAgeDays: 7 })).toEqual({
    deleted: 2,
    bytes: 10,
    failed: [],
  });
  const left = ["b.conflict.1.md", "c.conflict.1.md", "memory.md"];
  expect([await readdir(join(repo, ".skerrow")), await readdir(join(worktree, ".skerrow"))]).toEqual([
    left,
    [],
  ]);
});
