import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import { answerTool, git, makeRepo, serveOverSsh, toolCalls } from "../../../test/bench/index.js";
import { landedFor } from "../../agents/merging/landed-upstream.js";
import { createWorktree } from "../../agents/worktrees/worktrees.js";
import { type MaintenanceSite, openMaintenanceSite } from "./maintenance.fixture.js";
import { recordMergedWork } from "./record-merged-work.js";

let site: MaintenanceSite;

beforeEach(async () => {
  site = await openMaintenanceSite();
});

async function checkMergedWork(): Promise<void> {
  const { ctx } = site;
  const { signal } = new AbortController();
  for (const project of await ctx.registry.listWithSlugs()) {
    await recordMergedWork({ ctx, project, signal, aside: () => undefined });
  }
}

it("records that a card's work was merged without this program, unless there is uncommitted work", async () => {
  const { repo } = site;
  const id = await site.addCard();
  const folder = await createWorktree(repo, id, "main");
  await site.addSession(id, "paused", folder);
  const mergedRef = async () => {
    await checkMergedWork();
    return landedFor(id)?.ref;
  };
  // Nothing has been committed yet, so branch and base are the same.
  writeFileSync(join(folder, "login.txt"), "draft");
  expect(await mergedRef()).toBeUndefined();
  await git(folder, "add", ".");
  await git(folder, "commit", "--quiet", "-m", "Login");
  expect(await mergedRef()).toBeUndefined();
  await git(repo, "merge", "--quiet", `plenara/${id}`);
  await git(repo, "commit", "--quiet", "--allow-empty", "-m", "Something else");
  await git(repo, "rm", "--quiet", "README.md");
  await git(repo, "commit", "--quiet", "-m", "And more");
  expect(await mergedRef()).toBe("main");
  writeFileSync(join(folder, "login.txt"), "more");
  expect(await mergedRef()).toBeUndefined();
});

it("finds the pull request of a branch that no longer exists", async () => {
  const { sandbox, repo } = site;
  await git(repo, "remote", "add", "origin", "git@github.com:team/shop.git");
  const url = "https://github.com/team/shop/pull/7";
  const request = { url, state: "MERGED", number: 7, baseRefName: "main", headRefOid: "a".repeat(40) };
  answerTool(sandbox, { tool: "gh", args: ["pr", "list"], stdout: JSON.stringify([request]) });
  const [open, done] = [await site.addCard(), await site.addCard({ columnId: "done" })];
  for (const id of [open, done]) await site.addSession(id, "review", `${sandbox.worktreeDir}/${id}`);
  await checkMergedWork();
  expect([landedFor(open), landedFor(done)]).toEqual([
    expect.objectContaining({ via: "merge-request", ref: url }),
    undefined,
  ]);
  expect(toolCalls(sandbox, "gh")).toHaveLength(1);
});

it("finds the merged pull request of a card whose agent is idle, and fetches nothing for that", async () => {
  const { sandbox, repo, ctx } = site;
  const origin = await makeRepo({ sandbox, run: ["config receive.denyCurrentBranch ignore"] });
  serveOverSsh(sandbox, "github.com", "team/shop.git", origin);
  await git(repo, "remote", "add", "origin", "git@github.com:team/shop.git");
  const id = await site.addCard({ columnId: "review" });
  const folder = await createWorktree(repo, id, "main");
  await site.addSession(id, "review", folder);
  await ctx.terminalManager.spawn(id, "cat", []);
  writeFileSync(join(folder, "login.txt"), "mine");
  await git(folder, "add", ".");
  await git(folder, "commit", "--quiet", "-m", "Login");
  await git(folder, "push", "--quiet", "-u", "origin", "HEAD");
  const url = "https://github.com/team/shop/pull/7";
  const headRefOid = await git(folder, "rev-parse", "HEAD");
  const request = { url, state: "MERGED", number: 7, baseRefName: "main", headRefOid };
  answerTool(sandbox, { tool: "gh", args: ["pr", "list"], stdout: JSON.stringify([request]) });
  const asked = toolCalls(sandbox, "ssh").length;
  await checkMergedWork();
  expect(landedFor(id)).toMatchObject({ via: "merge-request", ref: url });
  expect(toolCalls(sandbox, "ssh")).toHaveLength(asked);

  // After a new prompt, the agent produces work that isn't in any pull request yet.
  await (await ctx.getSessionManager("site")).setState(id, "running");
  await checkMergedWork();
  expect(landedFor(id)).toBeUndefined();
});
