import { existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { git, makeRepo, openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { withCardLock } from "../../agents/session/card-lock.js";
import { createAppCaller } from "../../api/app-router.js";
import type { OpenedContext } from "../../boot/create-server-context.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { getHistory } from "../../store/projects/task-history.js";
import { trackedCardOps } from "./tracked-card-ops.js";

let sandbox: Sandbox;
let repo: string;
let ctx: OpenedContext;
let app: ReturnType<typeof createAppCaller>;
let sessionId: string;

beforeEach(() => {
  sandbox = openSandbox({ apply: true });
});

async function open(options: Parameters<typeof makeRepo>[0] = {}) {
  repo = await makeRepo({ sandbox, ...options });
  openServer();
  sessionId = await newSession("Research");
}

function openServer() {
  ctx = createServerContext(defaultConfig());
  app = createAppCaller(ctx);
}

async function newSession(name = ""): Promise<string> {
  return (await (await ctx.getFocusStore()).createFrom(name, { workingProjectDir: repo })).id;
}

const workingDir = async () => (await (await ctx.getFocusStore()).get(sessionId))?.workingProjectDir;

describe("a session's own worktree", () => {
  const create = (name: string, base = "main") => app.focus.createWorktree({ sessionId, name, base });

  it("is created once, and recreated if its folder is missing", async () => {
    await open();
    const { path, branch } = await create("My Feature!!");
    expect([basename(path), basename(dirname(path)), branch]).toEqual([
      "my-feature",
      "focus-worktrees",
      "focus/my-feature",
    ]);
    expect(await workingDir()).toBe(path);
    writeFileSync(join(path, "work"), "");
    await git(path, "add", "work");
    await git(path, "commit", "-qm", "Work");
    expect(await create("my feature")).toEqual({ path, branch });
    await (await ctx.getFocusStore()).updateSetup(sessionId, { workingProjectDir: repo });
    rmSync(path, { recursive: true });
    expect(await create("My Feature")).toEqual({ path, branch });
    expect(existsSync(join(path, "work"))).toBe(true);
    expect((await create("?!")).branch).toBe("focus/session");
  });

  it.each<[string, string[], string]>([
    ["lacks commits of the remote one", ["reset -q --hard HEAD~1"], "origin/main"],
    ["is not there", ["checkout -q -b other", "branch -q -D main"], "origin/main"],
    ["has more than the remote one", ["commit -q --allow-empty -m More"], "main"],
  ])("starts from the newest state of a base that %s", async (_, run, start) => {
    const push = ["commit -q --allow-empty -m Two", "push -q origin main"];
    await open({ origin: true, run: [...push, ...run] });
    const { path } = await create("x");
    expect(await git(path, "rev-parse", "HEAD")).toBe(await git(repo, "rev-parse", start));
    expect(await git(path, "for-each-ref", "--format=%(upstream)", "refs/heads/focus/x")).toBe("");
  });

  it.each([
    ["a base that is an option", "-x", "Invalid base branch"],
    ["an unknown base", "main~0", "No branch named main~0."],
  ])("isn't created for %s", async (_, base, message) => {
    await open();
    await expect(create("x", base)).rejects.toMatchObject({ code: "INTERNAL_SERVER_ERROR", message });
    expect(await workingDir()).toBe(repo);
  });

  it("isn't created outside a repository, or where other files are in the way", async () => {
    await open();
    const { path } = await create("first");
    await (await ctx.getFocusStore()).updateSetup(sessionId, { workingProjectDir: repo });
    mkdirSync(join(dirname(path), "second"));
    writeFileSync(join(dirname(path), "second", "theirs"), "");
    await expect(create("second")).rejects.toThrow(/second is no worktree, but has files in it\. Move them/);
    await (await ctx.getFocusStore()).updateSetup(sessionId, { workingProjectDir: sandbox.home });
    await expect(create("x")).rejects.toThrow("This folder is not a Git repository.");
  });

  it("is restored from its branch after it was removed, and its name stays reserved until then", async () => {
    await open();
    const { path, branch } = await create("fix");
    await git(path, "commit", "-q", "--allow-empty", "-m", "Half a fix");
    const head = await git(path, "rev-parse", "HEAD");
    await git(repo, "worktree", "remove", "--force", path);
    expect(await app.focus.lostWorktree({ sessionId })).toMatchObject({ branch, state: "free" });

    const shop = repo;
    repo = await makeRepo({ sandbox });
    const blog = await newSession("Blog");
    const takeName = () => app.focus.createWorktree({ sessionId: blog, name: "Fix", base: "main" });
    const taken = "Another project has a worktree called fix. Choose another name.";
    await expect(takeName()).rejects.toThrow(taken);
    await app.focus.bringBackWorktree({ sessionId });
    expect(await git(path, "rev-parse", "HEAD")).toBe(head);
    expect(await app.focus.lostWorktree({ sessionId })).toBeNull();
    await expect(takeName()).rejects.toThrow(taken);

    await git(shop, "worktree", "remove", "--force", path);
    await git(repo, "worktree", "add", "-q", "-b", "theirs", path);
    await expect(app.focus.bringBackWorktree({ sessionId })).rejects.toThrow(
      "belongs to another repository now",
    );
    await git(repo, "worktree", "remove", "--force", path);
    await git(shop, "worktree", "prune");
    await git(shop, "branch", "-q", "-D", branch);
    await expect(app.focus.bringBackWorktree({ sessionId })).rejects.toThrow(
      `its branch ${branch} is gone as well`,
    );
  });

  it("is restored from the branch that its agent renamed, unless that branch is in use", async () => {
    await open();
    const { path } = await create("fix");
    await git(path, "branch", "-q", "-m", "feature/pay");
    const lost = () => app.focus.lostWorktree({ sessionId });
    expect(await lost()).toBeNull();
    await git(repo, "worktree", "remove", path);
    expect(await lost()).toMatchObject({ branch: "feature/pay", state: "free" });
    await git(repo, "checkout", "-q", "feature/pay");
    const home = { path: repo, name: basename(repo) };
    expect(await lost()).toMatchObject({ state: "taken", takenBy: home.name, home });
    await git(repo, "checkout", "-q", "main");
    await git(repo, "branch", "-q", "-D", "feature/pay");
    expect(await lost()).toMatchObject({ branch: "feature/pay", state: "gone", home });
  });

  it("isn't used by a session that was started while the worktree was being created", async () => {
    await open();
    const manager = await ctx.getFocusManager();
    const refusal = "End the session before moving it to a worktree";
    const isRunning = vi.spyOn(manager, "isRunning").mockReturnValue(true);
    await expect(create("x")).rejects.toThrow(refusal);
    isRunning.mockReset().mockReturnValueOnce(false).mockReturnValue(true);
    await expect(create("x")).rejects.toThrow(refusal);
    expect(await workingDir()).toBe(repo);
  });
});

describe("a session's card", () => {
  async function addCard(columnId = "backlog") {
    const board = await ctx.getBoardManager("site");
    const input = { title: "Search", prompt: "", isolation: "direct", baseRef: "main" } as const;
    return (await board.createCard({ ...input, columnId })).id;
  }
  const cardOf = async (id: string) => (await ctx.getBoardManager("site")).getCard(id);
  const adopt = (cardId: string, session = sessionId) =>
    app.focus.adoptCard({ sessionId: session, projectSlug: "site", cardId, ownerName: " Ann " });

  beforeEach(async () => {
    await open();
    await ctx.registry.add(repo, "Site");
  });

  it("is adopted, can't be changed on the board even after a restart, and is completed once", async () => {
    const cardId = await addCard();
    await app.focus.createWorktree({ sessionId, name: "my feature", base: "main" });
    expect(await adopt(cardId)).toMatchObject({ cardLink: { projectSlug: "site", cardId, adopted: true } });
    expect(await cardOf(cardId)).toMatchObject({ focusSessionId: sessionId, assignee: "Ann" });
    openServer();
    const move = app.board.moveCard({ slug: "site", cardId, toColumnId: "done" });
    await expect(move).rejects.toThrow("This card is managed by a Focus session");
    await expect(app.session.start({ slug: "site", cardId })).rejects.toThrow("tracked by a Focus session");

    const complete = () => app.focus.completeTrackedCard({ sessionId });
    const answers = await Promise.allSettled([complete(), complete()]);
    const refused = answers.filter(({ status }) => status === "rejected");
    expect(refused).toMatchObject([{ reason: { message: "Session has no tracked card" } }]);
    const card = await cardOf(cardId);
    expect([card?.columnId, card?.focusSessionId]).toEqual(["done", undefined]);
    expect((await getHistory("site")).map(({ action, cardPrompt }) => [action, cardPrompt])).toEqual([
      ["completed", `Focus session "Research" completed card ${cardId}`],
      ["linked", `Focus session "Research" adopted card ${cardId}`],
    ]);
  });

  it("is adopted by one session only, and a session adopts only one card", async () => {
    const [one, two, inReview] = [await addCard(), await addCard(), await addCard("review")];
    const other = await newSession();
    await expect(adopt(inReview)).rejects.toThrow("Only Backlog cards can be adopted");
    await expect(adopt("none")).rejects.toMatchObject({ code: "NOT_FOUND", message: "Card not found" });
    const both = await Promise.allSettled([adopt(one), adopt(two)]);
    expect(both.map(({ status }) => status).sort()).toEqual(["fulfilled", "rejected"]);
    expect(both).toContainEqual(
      expect.objectContaining({
        reason: expect.objectContaining({ message: "Session already tracks a card" }),
      }),
    );
    const link = (await (await ctx.getFocusStore()).get(sessionId))?.cardLink;
    await expect(adopt(link?.cardId ?? "", other)).rejects.toThrow(
      "Card is already tracked by another Focus session",
    );
    const unlinked = await app.focus.unlinkCard({ sessionId });
    expect(unlinked.cardLink).toBeUndefined();
    expect(await cardOf(link?.cardId ?? "")).toMatchObject({
      focusSessionId: sessionId,
      columnId: "backlog",
    });
  });

  it("isn't adopted while it is being started on the board", async () => {
    const cardId = await addCard();
    let start = () => {};
    const isReady = new Promise<void>((resolve) => {
      start = resolve;
    });
    const starting = withCardLock(cardId, async () => {
      await isReady;
      const sessions = await ctx.getSessionManager("site");
      await sessions.create(cardId, repo);
      await sessions.setState(cardId, "running");
    });
    const adopted = adopt(cardId);
    start();
    await starting;
    await expect(adopted).rejects.toThrow("Card has a running board session");
  });

  it("is moved and completed if an older session has linked it by its project's id", async () => {
    const cardId = await addCard();
    const [project] = await ctx.registry.list();
    const link = { projectSlug: project?.id ?? "", cardId };
    await (await ctx.getFocusStore()).setCardLink(sessionId, link);
    await trackedCardOps(ctx).take(sessionId, link);
    expect((await cardOf(cardId))?.columnId).toBe("in-progress");
    await app.focus.completeTrackedCard({ sessionId });
    expect((await cardOf(cardId))?.columnId).toBe("done");
  });

  it("is created for a session", async () => {
    const link = (projectSlug: string) =>
      app.focus.linkCard({ sessionId, projectSlug, newCardTitle: " Look around " });
    const [project] = await app.focus.boardProjects();
    expect(project).toMatchObject({ name: "Site", repoPath: repo });
    const { cardLink } = await link(project?.id ?? "");
    expect(cardLink).toEqual({ projectSlug: "site", cardId: expect.any(String), cardTimeMsAtStart: 0 });
    expect(await cardOf(cardLink?.cardId ?? "")).toMatchObject({
      ...{ title: "Look around", prompt: 'Tracked by Focus session "Research"', columnId: "backlog" },
      ...{ isolation: "direct", focusSessionId: sessionId },
    });
    await expect(link("gone")).rejects.toMatchObject({ code: "NOT_FOUND", message: "Project not found" });
  });
});
