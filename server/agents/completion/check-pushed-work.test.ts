import { exec } from "node:child_process";
import { appendFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { beforeEach, expect, it, vi } from "vitest";
import { outcomeText } from "../../../common/completion/outcome.js";
import { answerTool, git, serveOverSsh, toolCalls } from "../../../test/bench/index.js";
import {
  type CardProject,
  colleagueOf,
  isThere,
  openCardProject,
} from "../../../test/flows/card-work.fixture.js";
import { changeColumn } from "../cards/change-column.js";
import { recordLanded } from "../merging/landed-upstream.js";
import { approveCard } from "./approve-card.js";
import { finishCard } from "./finish-card.js";

const ADDRESS = "https://github.com/acme/shop/pull/7";

let site: CardProject;
let team: string;
let card: { id: string; workspace: string };

beforeEach(async () => {
  site = await openCardProject();
  const { sandbox, ctx, slug, folder } = site;
  await ctx.registry.updateMeta(slug, { pushOnComplete: false });
  team = await colleagueOf(sandbox, folder);
  serveOverSsh(sandbox, "github.com", "acme/shop.git", await git(folder, "remote", "get-url", "origin"));
  await git(folder, "remote", "set-url", "origin", "git@github.com:acme/shop.git");
  card = await site.leave();
});

async function commit(folder: string, texts: Record<string, string>): Promise<string> {
  for (const [file, text] of Object.entries(texts)) await writeFile(join(folder, file), text);
  await git(folder, "add", ".");
  await git(folder, "commit", "--quiet", "-m", "Login");
  return git(folder, "rev-parse", "HEAD");
}

/** Makes the host report a pull request that the card's agent opened. */
function answer(state: "OPEN" | "MERGED", headRefOid: string, branch = `plenara/${card.id}`): void {
  const request = { url: ADDRESS, state, number: 7, baseRefName: "main", headRefOid };
  answerTool(site.sandbox, { tool: "gh", stdout: "[]" });
  answerTool(site.sandbox, { tool: "gh", words: ["acme/shop", branch], stdout: JSON.stringify([request]) });
}

/** Merges a pushed branch into the team's base as a single commit. */
async function squash(branch: string, changes: Record<string, string> = {}): Promise<void> {
  await git(team, "fetch", "--quiet");
  await git(team, "merge", "--quiet", "--squash", `origin/${branch}`);
  await commit(team, { ...changes, "b.txt": "theirs\n" });
  await git(team, "push", "--quiet", "origin", "main");
}

const complete = (options = {}) => approveCard(site.ctx, site.slug, card.id, options);
const refs = (...names: string[]) => git(site.folder, "rev-parse", ...names);

it.each<[string, string | null, (branch: string, head: string) => Promise<string>]>([
  [
    "as it was",
    null,
    async (branch, head) => {
      await squash(branch);
      return head;
    },
  ],
  [
    "commit by commit, which somebody here has fetched since",
    null,
    async (branch, head) => {
      await git(team, "fetch", "--quiet");
      await commit(team, { "b.txt": "theirs\n" });
      await git(team, "merge", "--quiet", "--no-edit", `origin/${branch}`);
      await git(team, "push", "--quiet", "origin", "main");
      await git(site.folder, "fetch", "--quiet");
      return head;
    },
  ],
  [
    "after a completion that was stopped had merged main into it",
    null,
    async (branch, head) => {
      await commit(team, { "b.txt": "earlier\n" });
      await git(team, "push", "--quiet", "origin", "main");
      await git(site.folder, "pull", "--quiet");
      await git(card.workspace, "merge", "--quiet", "--no-edit", "main");
      await squash(branch, { "a.txt": "reviewed\n" });
      return head;
    },
  ],
  [
    "with a line that the reviewer changed",
    null,
    async (branch, head) => {
      await squash(branch, { "a.txt": "reviewed\n" });
      return head;
    },
  ],
  [
    "with a commit of the reviewer's",
    null,
    async (branch) => {
      await git(team, "fetch", "--quiet");
      await git(team, "checkout", "--quiet", branch);
      const head = await commit(team, { "a.txt": "reviewed\n" });
      await git(team, "push", "--quiet", "origin", "HEAD", "HEAD:refs/pull/7/head");
      await git(team, "checkout", "--quiet", "main");
      await squash(branch);
      await git(team, "push", "--quiet", "origin", "--delete", branch);
      return head;
    },
  ],
  [
    "under a name of the agent's own",
    "feature/login",
    async (branch, head) => {
      await squash(branch, { "a.txt": "reviewed\n" });
      return head;
    },
  ],
])("uses the team's version of work that was merged %s", async (_, name, merge) => {
  const { folder, slug, ctx } = site;
  const own = `plenara/${card.id}`;
  const head = await commit(card.workspace, { "a.txt": "mine\n" });
  await git(card.workspace, "push", "--quiet", "origin", `HEAD:refs/heads/${name ?? own}`);
  answer("MERGED", await merge(name ?? own, head), name ?? own);

  expect(await complete()).toEqual({
    ok: true,
    merged: [{ branch: "main", unmoved: "known", request: ADDRESS }],
  });
  expect(await refs("main")).toBe(await git(team, "rev-parse", "main"));
  expect(await isThere(card.workspace)).toBe(false);
  expect(await git(folder, "branch", "--list", "plenara/*")).toBe("");
  const next = await site.leave();
  expect(await git(next.workspace, "rev-parse", "HEAD")).toBe(await refs("origin/main"));
  expect((await (await ctx.getBoardManager(slug)).getCard(card.id))?.columnId).toBe("done");
});

it("finds the pull request of a branch that the agent created for it, even if the host has deleted that branch", async () => {
  const { folder } = site;
  await git(card.workspace, "checkout", "--quiet", "-b", "login");
  const head = await commit(card.workspace, { "a.txt": "mine\n" });
  await git(card.workspace, "push", "--quiet", "-u", "origin", "HEAD");
  await squash("login", { "a.txt": "reviewed\n" });
  await git(team, "push", "--quiet", "origin", "--delete", "login");
  await git(folder, "fetch", "--quiet", "--prune");
  answer("MERGED", head, "login");
  expect(await complete({ repairHeads: { [card.workspace]: head } })).toEqual({
    ok: true,
    merged: [{ branch: "main", unmoved: "known", request: ADDRESS }],
  });
  expect(await refs("main")).toBe(await git(team, "rev-parse", "main"));
});

it("treats work that the team merged as merged, even if its worktree is gone", async () => {
  const head = await commit(card.workspace, { "a.txt": "mine\n" });
  await git(card.workspace, "push", "--quiet", "-u", "origin", "HEAD");
  await squash(`plenara/${card.id}`, { "a.txt": "reviewed\n" });
  answer("MERGED", head);
  await git(site.folder, "worktree", "remove", card.workspace);
  expect(await complete()).toEqual({ ok: true });
});

it("merges a chain of cards at once if the first was merged through a pull request and its branch is gone", async () => {
  const { ctx, slug, folder } = site;
  const board = await ctx.getBoardManager(slug);
  const branch = `plenara/${card.id}`;
  const head = await commit(card.workspace, { "1.txt": "one" });
  await git(card.workspace, "push", "--quiet", "-u", "origin", "HEAD");
  const chain = [card];
  for (const text of ["two", "three"]) {
    const last = `plenara/${chain.at(-1)?.id}`;
    const next = await site.leave();
    await board.updateCard(next.id, { baseRef: last });
    await git(next.workspace, "merge", "--quiet", last);
    await commit(next.workspace, { [`${chain.push(next)}.txt`]: text });
  }
  await squash(branch);
  await git(team, "push", "--quiet", "origin", "--delete", branch);
  answer("MERGED", head);
  for (const result of await Promise.all(chain.map(({ id }) => approveCard(ctx, slug, id)))) {
    expect(result).toMatchObject({ ok: true, merged: [{ branch: "main" }] });
    expect(result).not.toHaveProperty("merged.0.goneBase");
  }
  expect(await git(folder, "show", "main:1.txt", "main:2.txt", "main:3.txt")).toBe("onetwothree");
});

it("asks the user while the pull request is open, unless the project pushes completed work", async () => {
  const { ctx, slug, folder } = site;
  const main = await refs("main");
  const head = await commit(card.workspace, { "a.txt": "mine\n" });
  await git(card.workspace, "push", "--quiet", "-u", "origin", "HEAD");
  answer("OPEN", head);
  // The agent has kept working since the push.
  await commit(card.workspace, { "a.txt": "more\n" });
  const question = {
    ok: false,
    blocked: "requestOpen",
    base: "main",
    message: `The pull request of this card is still open: ${ADDRESS}.`,
  };
  expect(await complete()).toEqual(question);
  expect(await finishCard(ctx, slug, card.id)).toMatchObject(question);
  expect(await refs("main")).toBe(main);

  expect(await complete({ dirtyBase: "skip" })).toMatchObject({ ok: true, unlanded: { base: "main" } });
  expect(await refs("main")).toBe(main);
  expect(await complete({ skipBaseSync: true })).toEqual({ ok: true, merged: [{ branch: "main" }] });
  expect(await git(folder, "show", "main:a.txt")).toBe("more");

  await ctx.registry.updateMeta(slug, { pushOnComplete: true });
  card = await site.leave();
  const next = await commit(card.workspace, { "b.txt": "mine\n" });
  await git(card.workspace, "push", "--quiet", "-u", "origin", "HEAD");
  answer("OPEN", next);
  expect(await complete()).toMatchObject({ merged: [{ branch: "main" }], push: { state: "pushed" } });
});

it.each(["MERGED", "OPEN"] as const)(
  "merges a card into the base only if the pull request of its parent card, which was closed before, is merged: %s",
  async (state) => {
    const { ctx, slug, folder } = site;
    const branch = `plenara/${card.id}`;
    const head = await commit(card.workspace, { "a.txt": "mine\n" });
    await git(card.workspace, "push", "--quiet", "-u", "origin", "HEAD");
    const next = await site.leave();
    await (await ctx.getBoardManager(slug)).updateCard(next.id, { baseRef: branch });
    await git(next.workspace, "merge", "--quiet", branch);
    await commit(next.workspace, { "next.txt": "next\n" });
    answer("OPEN", head);
    expect(await complete({ dirtyBase: "skip" })).toMatchObject({ ok: true, unlanded: { branch } });
    if (state === "MERGED") await squash(branch);
    answer(state, head);
    const base = state === "MERGED" ? "main" : branch;
    expect(await approveCard(ctx, slug, next.id)).toEqual({ ok: true, merged: [{ branch: base }] });
    expect(await git(folder, "rev-list", "main..origin/main")).toBe("");
  },
);

it("merges as usual if the host doesn't answer", async () => {
  await commit(card.workspace, { "a.txt": "mine\n" });
  await git(card.workspace, "push", "--quiet", "-u", "origin", "HEAD");
  answerTool(site.sandbox, { tool: "gh", exit: 4, stderr: "not signed in" });
  expect(await complete()).toEqual({ ok: true, merged: [{ branch: "main" }] });
  expect(await git(site.folder, "show", "main:a.txt")).toBe("mine");
});

it.each([
  ["nothing since", 5_000, false, []],
  ["nothing since, but the agent switched to another branch", 5_000, false, ["-b", "idea"]],
  ["a later commit", -5_000, true, []],
])(
  "retargets other cards or reports later work if a card is only moved to Done after its pull request was merged: %s",
  async (_, ms, isTold, target) => {
    const head = await commit(card.workspace, { "a.txt": "mine\n" });
    await git(card.workspace, "push", "--quiet", "-u", "origin", "HEAD");
    await git(card.workspace, "checkout", "--quiet", ...target);
    await squash(`plenara/${card.id}`, { "a.txt": "reviewed\n" });
    answer("MERGED", head);
    const now = vi.spyOn(Date, "now").mockReturnValue(Date.now() + ms);
    recordLanded(card.id, { landed: true, via: "merge-request", ref: ADDRESS });
    now.mockRestore();
    const { ctx, slug } = site;
    const [board, next, branch] = [await ctx.getBoardManager(slug), await site.leave(), `plenara/${card.id}`];
    await board.updateCard(next.id, { baseRef: branch });
    const { unmerged } = await changeColumn(ctx, { slug, cardId: card.id, toColumnId: "done" });
    expect(unmerged).toEqual(isTold ? { unmergedBranch: branch } : {});
    // With the base "main", the dependent card would also merge the later commit.
    expect(await board.getCard(next.id)).toMatchObject({ baseRef: isTold ? branch : "main" });
  },
);

it.each([
  ["a branch of its own", null],
  ["its main", "main"],
])("finds the pull request of work that was pushed to %s of a fork", async (_, name) => {
  const { folder, sandbox } = site;
  const fork = join(sandbox.tmpDir, "fork.git");
  await git(folder, "init", "--quiet", "--bare", fork);
  await git(folder, "remote", "add", "fork", fork);
  const head = await commit(card.workspace, { "a.txt": "mine\n" });
  const sentAs = name ?? `plenara/${card.id}`;
  await git(card.workspace, "push", "--quiet", "fork", `HEAD:refs/heads/${sentAs}`);
  await git(team, "fetch", "--quiet", fork, `${sentAs}:refs/remotes/origin/theirs`);
  await squash("theirs", { "a.txt": "reviewed\n" });
  answer("MERGED", head, sentAs);
  expect(await complete()).toMatchObject({
    merged: [{ branch: "main", unmoved: "known", request: ADDRESS }],
  });
  expect(await refs("main")).toBe(await git(team, "rev-parse", "main"));
});

it("doesn't push a merged card again when it is finished", async () => {
  const { ctx, slug, folder } = site;
  await ctx.registry.updateMeta(slug, { pushOnComplete: true });
  const branch = `plenara/${card.id}`;
  answer("MERGED", await commit(card.workspace, { "a.txt": "mine\n" }));
  await git(card.workspace, "push", "--quiet", "-u", "origin", "HEAD");
  await squash(branch, { "a.txt": "reviewed\n" });
  await git(team, "push", "--quiet", "origin", "--delete", branch);
  expect(await finishCard(ctx, slug, card.id)).toEqual({
    ok: true,
    merged: [{ branch: "main", unmoved: "known", request: ADDRESS }],
    published: { worktrees: 0, warning: null },
  });
  expect(await git(folder, "ls-remote", "--heads", "origin", branch)).toBe("");
});

it("doesn't mistake a colleague's merged pull request for that of a card without commits", async () => {
  const { folder } = site;
  await git(team, "push", "--quiet", "origin", "main:refs/heads/theirs");
  await git(folder, "fetch", "--quiet");
  answer("MERGED", await refs("main"), "theirs");
  await appendFile(join(card.workspace, "a.txt"), "mine\n");
  expect(await complete()).toEqual({ ok: true, merged: [{ branch: "main" }] });
  expect(await git(folder, "show", "main:a.txt")).toBe("one\nmine");

  // A card that started from the team's code isn't mistaken for merged either, although the local base lacks that code.
  const theirs = await commit(team, { "b.txt": "theirs\n" });
  await git(team, "push", "--quiet", "origin", "main", "main:refs/heads/theirs");
  await git(folder, "fetch", "--quiet");
  answer("MERGED", theirs, "theirs");
  card = await site.leave();
  await appendFile(join(card.workspace, "a.txt"), "more\n");
  expect(await complete()).toEqual({ ok: true, merged: [{ branch: "main" }] });
  expect(toolCalls(site.sandbox, "gh")).toEqual([]);
});

it("asks about changes since the merge, and offers a command for a base that has drifted", async () => {
  const { folder } = site;
  const branch = `plenara/${card.id}`;
  const head = await commit(card.workspace, { "a.txt": "mine\n" });
  await git(card.workspace, "push", "--quiet", "-u", "origin", "HEAD");
  await squash(branch, { "a.txt": "reviewed\n" });
  answer("MERGED", head);
  await commit(folder, { "a.txt": "drifted\n" });
  await writeFile(join(card.workspace, "b.txt"), "since\n");
  expect(await complete()).toMatchObject({
    blocked: "untrackedFiles",
    files: ["b.txt"],
    message: "b.txt has changed since this card's work was merged.",
  });
  // An earlier drift may have left this branch, so the command has to use another name.
  await git(folder, "branch", "main-before");
  const before = "main-before-2";
  const drift = { theirs: "origin/main", commits: 1, folder, isCheckedOut: true, before };
  const result = await complete({ untracked: "leave" });
  expect(result).toEqual({
    ok: true,
    merged: [{ branch: "main", unmoved: "known", request: ADDRESS, drift }],
    leftBehind: { path: card.workspace, files: ["b.txt"] },
  });
  expect(await git(folder, "show", "main:a.txt")).toBe("drifted");

  const [, command = ""] = /`(.*)`/.exec(outcomeText(result)?.text ?? "") ?? [];
  await promisify(exec)(command, { cwd: folder });
  expect(await git(folder, "show", "main:a.txt", `${before}:a.txt`)).toBe("reviewed\ndrifted");
  expect(await git(folder, "status", "--porcelain")).toBe("");
});

it("handles each of a card's repositories by what happened to its own pushed work", async () => {
  site = await openCardProject(["api", "web"]);
  const { sandbox, ctx, slug, folder } = site;
  await ctx.registry.updateMeta(slug, { pushOnComplete: false });
  const api = join(folder, "api");
  team = await colleagueOf(sandbox, api);
  serveOverSsh(sandbox, "github.com", "acme/shop.git", await git(api, "remote", "get-url", "origin"));
  await git(api, "remote", "set-url", "origin", "git@github.com:acme/shop.git");
  const sendUp = async () => {
    card = await site.leave();
    const head = await commit(join(card.workspace, "api"), { "a.txt": `${card.id}\n` });
    await git(join(card.workspace, "api"), "push", "--quiet", "-u", "origin", "HEAD");
    await appendFile(join(card.workspace, "web", "a.txt"), `${card.id}\n`);
    return head;
  };
  answer("OPEN", await sendUp());
  expect(await complete()).toMatchObject({ blocked: "requestOpen" });
  expect(await complete({ dirtyBase: "skip" })).toEqual({
    ok: true,
    unlanded: { branch: `plenara/${card.id}`, base: "main in api" },
    leftBehind: { path: card.workspace, files: ["web/a.txt"] },
  });

  answer("MERGED", await sendUp());
  await squash(`plenara/${card.id}`, { "a.txt": "reviewed\n" });
  const request = { branch: "main", repo: "api", unmoved: "known", request: ADDRESS };
  expect(await complete()).toEqual({ ok: true, merged: [request, { branch: "main", repo: "web" }] });
  expect(await git(api, "show", "main:a.txt")).toBe("reviewed");
  expect(await git(join(folder, "web"), "show", "main:a.txt")).toBe(`one\n${card.id}`);
  expect(await isThere(card.workspace)).toBe(false);
});
