/*
 * Builds a project of two repositories with worktrees in the temporary folder, runs the clean-up
 * and then checks out the branches that those worktrees held. Git refuses to check out a branch
 * that another worktree has, so the checkouts themselves are the test.
 */
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { git, makeRepo, openSandbox } from "../../../test/bench/index.js";
import { createServerContext } from "../create-server-context.js";
import { removeInterruptedMerges } from "./interrupted-merges.js";

it("frees branches that an interrupted merge still has checked out, and no others", async () => {
  const sandbox = openSandbox({ apply: true });
  // The repository moves to `other` so that `main` is free for the worktree below.
  const api = await makeRepo({ sandbox, run: ["checkout --quiet -b other", "branch dev"] });
  const page = await makeRepo({ sandbox, at: join(dirname(api), "page"), run: ["branch dev", "branch old"] });
  const folder = (name: string) => join(tmpdir(), name);
  await git(api, "worktree", "add", "--quiet", folder("plenara-base-1"), "main");
  await git(page, "worktree", "add", "--quiet", folder("plenara-base-2"), "dev");
  await git(page, "worktree", "add", "--quiet", folder("mine"), "old");
  // The system empties its temporary folder, but git still considers the branch checked out.
  await rm(folder("plenara-base-2"), { recursive: true });

  const ctx = createServerContext(defaultConfig());
  // Registers the parent folder, so the clean-up has to find both repositories inside it.
  await ctx.registry.add(dirname(api), "Shop");
  await removeInterruptedMerges(ctx);
  await git(api, "checkout", "--quiet", "main");
  await git(page, "checkout", "--quiet", "dev");
  // What remains is the repository's own working tree and `mine`.
  expect((await git(page, "worktree", "list")).split("\n")).toHaveLength(2);
});
