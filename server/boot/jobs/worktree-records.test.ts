import { rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { git, makeRepo, openSandbox } from "../../../test/bench/index.js";
import { moveToRemoved } from "../../agents/worktrees/removed-worktrees.js";
import { createWorktree } from "../../agents/worktrees/worktrees.js";
import { createServerContext } from "../create-server-context.js";
import { listeningJobs } from "../listening-jobs.js";

it("repairs a repository in which a power cut has left a worktree's record empty", async () => {
  const sandbox = openSandbox({ apply: true });
  const repo = await makeRepo({ sandbox });
  const ctx = createServerContext(defaultConfig());
  await ctx.registry.add(repo, "Shop");
  const worktree = join(sandbox.tmpDir, "card");
  await git(repo, "worktree", "add", "--quiet", worktree);
  await writeFile(join(repo, ".git/worktrees/card/commondir"), "");
  await expect(git(repo, "branch")).rejects.toThrow("commondir");

  const recovery = listeningJobs(ctx).find(({ tag }) => tag === "tmux-reattach");
  await recovery?.run(new AbortController().signal);
  expect(await git(repo, "branch")).toContain("card");
  expect(await git(worktree, "status", "--porcelain")).toBe("");
});

it("moves a card's worktree back if its removal was interrupted", async () => {
  const sandbox = openSandbox({ apply: true });
  const repo = await makeRepo({ sandbox, files: { ".gitignore": "*.pdf" } });
  const worktree = await createWorktree(repo, "a1b2c", "main");
  await writeFile(join(worktree, "offer.pdf"), "");
  await moveToRemoved(worktree, "a1b2c");

  const ctx = createServerContext(defaultConfig());
  const recovery = listeningJobs(ctx).find(({ tag }) => tag === "tmux-reattach");
  await recovery?.run(new AbortController().signal);
  expect(await git(worktree, "status", "--porcelain", "--ignored")).toBe("!! offer.pdf");
});

it("restores the user's own folder after git was interrupted while merging a card's work into it", async () => {
  const sandbox = openSandbox({ apply: true });
  const repo = await makeRepo({ sandbox, files: { "a.txt": "one", "b.txt": "one", "c.txt": "one" } });
  const ctx = createServerContext(defaultConfig());
  await ctx.registry.add(repo, "Shop");
  const worktree = join(sandbox.tmpDir, "card");
  await git(repo, "worktree", "add", "--quiet", worktree);
  for (const file of ["a.txt", "b.txt"]) await writeFile(join(worktree, file), "two");
  await git(worktree, "commit", "--quiet", "--all", "--message=Work");
  const work = await git(worktree, "rev-parse", "HEAD");
  await writeFile(join(repo, ".git/plenara-move"), `${work} ${work}`);
  await writeFile(join(repo, "a.txt"), "two");
  await rm(join(repo, "b.txt"));
  await writeFile(join(repo, "c.txt"), "open edit");

  const recovery = listeningJobs(ctx).find(({ tag }) => tag === "tmux-reattach");
  await recovery?.run(new AbortController().signal);
  await expect.poll(() => git(repo, "status", "--porcelain")).toBe(" M c.txt");
});
