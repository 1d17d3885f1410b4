import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { git, makeRepo, openPlace } from "../../../test/bench/index.js";
import { createServerContext } from "../create-server-context.js";
import { listeningJobs } from "../listening-jobs.js";

it("a repository works again after a power cut has left a worktree's link empty", async () => {
  const place = openPlace({ apply: true });
  const repo = await makeRepo({ place });
  const ctx = createServerContext(defaultConfig());
  await ctx.registry.add(repo, "Shop");
  const worktree = join(place.tmpDir, "card");
  await git(repo, "worktree", "add", "--quiet", worktree);
  await writeFile(join(repo, ".git/worktrees/card/commondir"), "");
  await expect(git(repo, "branch")).rejects.toThrow("commondir");

  const recovery = listeningJobs(ctx).find(({ tag }) => tag === "tmux-reattach");
  await recovery?.run(new AbortController().signal);
  expect(await git(repo, "branch")).toContain("card");
  expect(await git(worktree, "status", "--porcelain")).toBe("");
});
