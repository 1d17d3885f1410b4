import { beforeEach, expect, it } from "vitest";
import { answerTool, git, toolCalls } from "../../../test/bench/index.js";
import { landedFor } from "../../agents/git/landed-upstream.js";
import { createWorktree } from "../../agents/git/worktrees.js";
import { followLandedWork } from "./follow-landed-work.js";
import { openUpkeepSite, type UpkeepSite } from "./upkeep.fixture.js";

let site: UpkeepSite;

beforeEach(async () => {
  site = await openUpkeepSite();
});

async function look(): Promise<void> {
  const { ctx } = site;
  const { signal } = new AbortController();
  for (const project of await ctx.registry.listWithSlugs()) {
    await followLandedWork({ ctx, project, signal, aside: () => undefined });
  }
}

it("notes work that reached its base in another way, and forgets it when more has come", async () => {
  const { repo } = site;
  const id = await site.addCard();
  const folder = await createWorktree(repo, id, "main");
  await site.addSession(id, "paused", folder);
  await git(repo, "commit", "--quiet", "--allow-empty", "-m", "Same content");
  await look();
  expect(landedFor(id)).toMatchObject({ via: "base-contains", ref: "main" });
  await git(folder, "rm", "--quiet", "README.md");
  await git(folder, "commit", "--quiet", "-m", "More");
  await look();
  expect(landedFor(id)).toBeUndefined();
});

it("finds the pull request of a branch that is gone", async () => {
  const { place, repo } = site;
  await git(repo, "remote", "add", "origin", "git@github.com:team/shop.git");
  const url = "https://github.com/team/shop/pull/7";
  answerTool(place, { tool: "gh", args: ["pr", "list"], stdout: JSON.stringify([{ url, state: "MERGED" }]) });
  const [open, done] = [await site.addCard(), await site.addCard({ columnId: "done" })];
  for (const id of [open, done]) await site.addSession(id, "review", `${place.worktreeDir}/${id}`);
  await look();
  expect([landedFor(open), landedFor(done)]).toEqual([
    expect.objectContaining({ via: "merge-request", ref: url }),
    undefined,
  ]);
  expect(toolCalls(place, "gh")).toHaveLength(1);
});
