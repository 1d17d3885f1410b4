/*
 * Exercises moving cards on a board that `openBoard` sets up: to another column of the same
 * project, and to another project's board. The tests act through `site.call` and then read the
 * board stores, the agent log or the triage data, so that they check what was stored as well as
 * what was answered. The three blocks share `site`, which gets a new board before each test uses
 * it. Work that may still be going on after the answer, such as starting a waiting card, is
 * polled.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { agentLog, git, makeRepo, openTeamCloud } from "../../../test/bench/index.js";
import { withCardLock } from "../../agents/session/card-lock.js";
import { readTriage } from "../../integrations/inbox/triage.js";
import type { BoardStore } from "../../store/board/board-store.js";
import { getCardAssetsDir } from "../../store/paths.js";
import { type OpenBoard, openBoard } from "./board.fixture.js";

const slug = "shop";
/**
 * Unset until a hook or a test opens a board, so nothing may read it while the tests are still
 * being collected.
 */
let site: OpenBoard;

describe("moveCard", () => {
  beforeEach(async () => {
    site = await openBoard({ repo: await makeRepo() });
  });

  it("starts waiting cards when a card is done, and ignores an unknown card", async () => {
    const [first, second] = [await site.add("One"), await site.add("Two")];
    // "Two" now waits for "One", so finishing "One" is what sets it free.
    await site.call.addDependency({ slug, fromCardId: first, toCardId: second });
    expect(await site.call.moveCard({ slug, cardId: first, toColumnId: "done" })).toEqual({ ok: true });
    // The answer may come before the waiting card has been started, hence the polling.
    await expect.poll(() => site.columnOf(second), { timeout: 30_000 }).toBe("in-progress");
    // The column alone doesn't prove that an agent runs. The log shows that one really started.
    await expect
      .poll(() => agentLog(site.sandbox.agentDir).some(({ event }) => event === "start"), { timeout: 30_000 })
      .toBe(true);
    // Ends the agent that this test started, so that it doesn't run on into later tests.
    await site.ctx.terminalManager.killSession(second);
    expect(await site.call.moveCard({ slug, cardId: "none", toColumnId: "done" })).toEqual({ ok: true });
  });

  it("keeps a card in Done that was just being started", async () => {
    const cardId = await site.add("One");
    // Replaced once the callback below runs. Until then, calling it would release nothing.
    let goOn = () => {};
    // Plays a start that is under way: it holds the card's lock until `goOn` is called, and then
    // writes "in-progress".
    const start = withCardLock(cardId, async () => {
      await new Promise<void>((resolve) => (goOn = resolve));
      await site.board.moveCard(cardId, "in-progress");
    });
    // Not awaited here, because a move that waits for the lock can't finish before `goOn` is
    // called.
    const move = site.call.moveCard({ slug, cardId, toColumnId: "done" });
    // Gives the move up to 200 ms to reach the lock. The race also ends the wait early if the move
    // doesn't wait at all.
    await Promise.race([move, sleep(200)]);
    goOn();
    await Promise.all([start, move]);
    // With the lock, "in-progress" is written first and "done" second. A move that didn't wait
    // would write "done" first, and the start would then overwrite it.
    expect(await site.columnOf(cardId)).toBe("done");
  });

  it("reports the commits of a finished card to the scope, once", async () => {
    await site.ctx.registry.updateMeta(slug, { cloudSynced: true });
    site.ctx.getCloudConfig = () => ({ workersUrl: "http://127.0.0.1:9", apiToken: "t" });
    const trace = vi.fn(async () => undefined);
    // Stands in for the real report, so that the calls can be counted and nothing is sent.
    site.ctx.scope.traceCommits = trace;
    const repo = (await site.ctx.registry.get(slug))?.repoPath ?? "";
    const cardId = await site.add("One");
    const workspace = join(site.sandbox.worktreeDir, cardId);
    await git(repo, "worktree", "add", "--quiet", "-b", `plenara/${cardId}`, workspace);
    // An empty commit is enough, because the test compares only the subject.
    await git(workspace, "commit", "--quiet", "--allow-empty", "--message=Work");
    // The session ties the card to the worktree that has the commit.
    await (await site.ctx.getSessionManager(slug)).create(cardId, workspace);
    // The second move finds the card in Done already and must not report the commit again.
    for (const toColumnId of ["done", "done"]) await site.call.moveCard({ slug, cardId, toColumnId });
    // The outer array is the list of calls and the inner one the arguments of a call. Array
    // lengths must match, so two reports wouldn't pass.
    await expect
      .poll(() => trace.mock.calls)
      .toMatchObject([[{ slug, cardId, commits: [{ subject: "Work" }] }]]);
  });

  it("doesn't close a design that only exists on its preview page", async () => {
    await site.ctx.registry.rename(slug, "Vediza DAV");
    const cardId = await site.add("One");
    // Written straight to the store, so the card has a preview address without anything having
    // been published.
    await site.board.updateCard(cardId, { previewUrl: "https://x.test" });
    const refusal = { code: "PRECONDITION_FAILED", message: expect.stringMatching(/^This design is not/) };
    await expect(site.call.moveCard({ slug, cardId, toColumnId: "done" })).rejects.toMatchObject(refusal);
    // An update can set the column, too, so it is a second way into Done and needs the same
    // refusal.
    const updates = { columnId: "done", title: "Two" };
    await expect(site.call.updateCard({ slug, cardId, updates })).rejects.toMatchObject(refusal);
    // The title is still "One", so the refused update wasn't written in part either.
    expect(await site.board.getCard(cardId)).toMatchObject({ columnId: "backlog", title: "One" });
  });
});

describe("a card that is moved to Done without being completed", () => {
  // By default this makes a new file. With "a.txt", which the repository already has, it changes a
  // tracked file instead.
  const write = (folder: string, name = "new.txt") => writeFile(join(folder, name), "Work\n");
  // Commits the same file with the same text wherever it is called. The case with two commits
  // relies on that.
  const commit = async (folder: string) => {
    await write(folder);
    await git(folder, "add", ".");
    await git(folder, "commit", "--quiet", "--message=Work");
  };

  // Each row has the end of the test's name, the work done before the move, and whether the answer
  // must name the branch.
  it.each<[string, (worktree: string, repo: string) => Promise<unknown>, boolean]>([
    ["has commits that its base lacks", commit, true],
    ["has a changed file", (worktree) => write(worktree, "a.txt"), true],
    ["has a new file", (worktree) => write(worktree), true],
    [
      "has commits that are on no branch",
      async (worktree) => {
        // Detaching first leaves the card's branch at its base, so a check of the branch alone
        // would miss the commit.
        await git(worktree, "checkout", "--quiet", "--detach");
        await commit(worktree);
      },
      true,
    ],
    [
      "has only what its base took in another way",
      async (worktree, repo) => {
        // Both sides commit "new.txt" with the same text, so the base already has all that the
        // card made, though nothing was merged.
        await commit(worktree);
        await commit(repo);
      },
      false,
    ],
    ["has nothing of its own", async () => {}, false],
  ])("returns its branch only for unmerged work: it %s", async (_, work, isTold) => {
    // "a.txt" starts as "a", so that writing "Work" to it counts as a change.
    const repo = await makeRepo({ files: { "a.txt": "a" } });
    site = await openBoard({ repo });
    const cardId = await site.add("One", { columnId: "review" });
    const workspace = join(site.sandbox.worktreeDir, cardId);
    await git(repo, "worktree", "add", "--quiet", "-b", `plenara/${cardId}`, workspace);
    await work(workspace, repo);
    await (await site.ctx.getSessionManager(slug)).create(cardId, workspace);
    const answer = await site.call.moveCard({ slug, cardId, toColumnId: "done" });
    // Spreading `false` adds nothing, so a card without unmerged work must get the bare `ok`.
    expect(answer).toEqual({ ok: true, ...(isTold && { unmergedBranch: `plenara/${cardId}` }) });
    // The branch was already reported, and the card is in Done now.
    expect(await site.call.moveCard({ slug, cardId, toColumnId: "done" })).toEqual({ ok: true });
  });
});

describe("moveCards", () => {
  let shelf: BoardStore;
  beforeEach(async () => {
    site = await openBoard();
    await site.ctx.registry.add("", "Shelf");
    shelf = await site.ctx.getBoardManager("shelf");
  });
  // The source is the shop board in all these tests. A test passes `destSlug` only to try a
  // destination that must be refused.
  const move = (cardIds: string[], destSlug = "shelf") =>
    site.call.moveCards({ sourceSlug: slug, destSlug, cardIds });

  it("keeps everything except the old project's repositories", async () => {
    // The shelf has no such column, so the card has to land in the shelf's first one.
    const idea = await site.board.addColumn("Ideas", 9);
    const cardId = await site.add("One", { columnId: idea.id, repos: ["api"], repoBaseRefs: { api: "dev" } });
    // `somethingNewer` stands for a field that the moving code doesn't know by name. It survives
    // because the code removes a few fields and copies the rest.
    const fields = {
      notes: "Note",
      assignee: "kim",
      primaryAssigneeName: "Kim",
      marrowbyIssueKey: "ACME-1",
      totalTimeMs: 5_000,
      requestMeta: "{}",
      somethingNewer: 1,
    };
    await site.board.updateCard(cardId, fields);
    const assets = getCardAssetsDir(slug, cardId);
    await mkdir(assets, { recursive: true });
    await writeFile(join(assets, "a.png"), "picture");
    // Read before the move, because the original is gone afterwards.
    const before = await site.board.getCard(cardId);

    const { moved, skipped } = await move([cardId]);
    expect(skipped).toEqual([]);
    // The defaults keep an empty `moved` from throwing here, so that the next check fails with a
    // readable difference.
    const [{ newId = "" } = {}] = moved;
    expect(moved).toEqual([{ oldId: cardId, newId, title: "One" }]);
    const { repos: _repos, repoBaseRefs: _refs, ...kept } = before ?? {};
    // Besides the two repository fields, only the id, the column and the update time may differ.
    // The 5,000 ms worked must arrive unchanged.
    expect(await shelf.getCard(newId)).toEqual({
      ...kept,
      id: newId,
      columnId: "backlog",
      updatedAt: expect.any(String),
    });
    expect(await readFile(join(getCardAssetsDir("shelf", newId), "a.png"), "utf8")).toBe("picture");
    expect(await site.board.getCard(cardId)).toBeNull();
    // The old card's files must go as well, not just its record.
    expect(await site.call.cardAssets({ slug, cardId })).toEqual([]);
  });

  // The shop has Teamwork project 901 and the issue key "SHOP". The rows give the shelf the same
  // pair, a different pair, or none.
  it.each([
    ["keeps its tickets on a board of the same ticket projects", { teamwork: 901, marrowby: "SHOP" }, true],
    ["loses them on another client's board", { teamwork: 902, marrowby: "TRIP" }, false],
    ["loses them on a board that has no ticket project", { teamwork: undefined, marrowby: "" }, false],
  ])("%s", async (_, { teamwork, marrowby }, isKept) => {
    const cloud = await openTeamCloud();
    vi.stubEnv("VOXBURY_API_TOKEN", cloud.token);
    site.ctx.config.cloud = { enabled: true, workersUrl: cloud.url, mcpTransport: "http" };
    cloud.documents.set("/api/projects/shop/marrowby", { projectKey: "SHOP" });
    // Without a key the shelf gets no document at all, as opposed to one with an empty key.
    if (marrowby) cloud.documents.set("/api/projects/shelf/marrowby", { projectKey: marrowby });
    await site.ctx.registry.updateMeta(slug, { teamworkProjectId: 901 });
    await site.ctx.registry.updateMeta("shelf", { teamworkProjectId: teamwork });
    const cardId = await site.add("One");
    const tickets = { teamworkTicketId: 7, teamworkTicketTitle: "One", marrowbyIssueKey: "SHOP-7" };
    await site.board.updateCard(cardId, tickets);
    expect((await move([cardId])).skipped).toEqual([]);
    const [moved] = await shelf.getCards();
    // Narrows the card to the ticket fields, so that a lost ticket leaves an empty object to
    // compare.
    const kept = Object.entries(moved ?? {}).filter(([name]) => name in tickets);
    expect(Object.fromEntries(kept)).toEqual(isKept ? tickets : {});
    // Tickets that are left behind must be named in the notes, so that the reference isn't lost.
    // Tickets that are kept must not be.
    expect(moved?.notes?.includes("Teamwork #7, SHOP-7") ?? false).toBe(!isKept);
  });

  it("leaves the Teamwork task of an imported card behind, and takes an issue of GitHub along", async () => {
    await site.ctx.registry.updateMeta(slug, { teamworkProjectId: 901 });
    const link = { id: "7", url: "https://x.test/7", title: "One" };
    // Two links that differ only in their provider. The cards are moved one after the other, the
    // Teamwork one first.
    for (const provider of ["teamwork", "github"] as const)
      await move([await site.add(provider, { linkedTask: { ...link, provider } })]);
    const [task, issue] = await shelf.getCards();
    expect(task).not.toHaveProperty("linkedTask");
    expect(task?.notes).toContain("Teamwork #7");
    // Empty notes show that a link which comes along isn't written down a second time.
    expect(issue).toMatchObject({ linkedTask: { provider: "github" }, notes: "" });
  });

  it("moves a card's mail thread along, unless a newer card has it", async () => {
    const sourceEmail = { messageId: "m", threadId: "t", from: "a@x.test", subject: "Hi", gmailUrl: "u" };
    const cardId = await site.add("One", { sourceEmail });
    const { moved } = await move([cardId]);
    const card = { slug: "shelf", cardId: moved[0]?.newId };
    expect((await readTriage("gmail")).t?.card).toMatchObject(card);
    // Both cards have thread "t", but its entry names the copy of "One" by now. Moving "Two"
    // passes on the old id of "Two", which doesn't match, so the entry stays.
    await move([await site.add("Two", { sourceEmail })]);
    expect((await readTriage("gmail")).t?.card).toMatchObject(card);
  });

  it("skips unknown cards and those with a working agent, and moves the others", async () => {
    // "One" stays in the middle of a turn, while "Two" has its turn ended below and becomes
    // movable.
    const [busy, free] = [await site.add("One"), await site.add("Two", { columnId: "review" })];
    const started = await site.add("Three");
    const sessions = await site.ctx.getSessionManager(slug);
    for (const id of [busy, free]) {
      await sessions.create(id, "/none");
      await sessions.beginTurn(id);
    }
    await sessions.endTurn(free, "review");
    await sessions.create(started, "/none");
    // Its agent is running, but hasn't received its prompt yet.
    await sessions.setLaunched(started, {
      ...{ claudeSessionId: null, tmuxSocket: "", brainTokenFingerprint: null, mcpTransport: "http" },
      ...{ prompts: ["Fix it"], state: "running", workspacePath: "/none" },
    });
    // No terminal was started here, so every session is made to look alive. "Two" must be movable
    // even so.
    vi.spyOn(site.ctx.terminalManager, "isAlive").mockReturnValue(true);
    // "Two" comes last on purpose: three refusals before it must not stop the loop. The skipped
    // cards keep the order in which they were passed.
    expect(await move([busy, started, "none", free])).toEqual({
      moved: [{ oldId: free, newId: expect.any(String), title: "Two" }],
      skipped: [
        { cardId: busy, reason: expect.stringContaining("Its agent is at work.") },
        { cardId: started, reason: expect.stringContaining("Its agent is at work.") },
        { cardId: "none", reason: "card not found in source" },
      ],
    });
    // The shelf has a review column, so the card keeps its place instead of falling back to the
    // first column.
    expect(await shelf.getCards("review")).toHaveLength(1);
  });

  it("leaves no partial copy", async () => {
    const cardId = await site.add("One");
    // The original needs a folder, because a missing one is ignored when copying and the move
    // would succeed.
    await mkdir(getCardAssetsDir(slug, cardId), { recursive: true });
    // Puts a file where the folder for the card's files would be created.
    await writeFile(dirname(getCardAssetsDir("shelf", cardId)), "");
    expect(await move([cardId])).toMatchObject({ moved: [], skipped: [{ cardId }] });
    // The card had been created before its files failed to copy, so it must have been removed
    // again.
    expect(await shelf.getCards()).toEqual([]);
    expect(await site.columnOf(cardId)).toBe("backlog");
  });

  it("refuses the same project under another name, and an unknown project", async () => {
    const cardId = await site.add("One");
    // `moveCards` compares two plain strings, so this works only if the id is turned into the slug
    // before it gets there.
    const id = (await site.ctx.registry.get(slug))?.id ?? "";
    // A wrong destination rejects the whole call, instead of listing the card as skipped.
    await expect(move([cardId], id)).rejects.toThrow("Source and destination projects must be different");
    await expect(move([cardId], "gone")).rejects.toThrow('Destination project "gone" not found');
  });
});
