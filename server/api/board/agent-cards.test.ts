/*
 * Exercises what an agent session may do with a board: create cards, run and complete its own, let
 * them wait for each other, and add notes. Requests go through site.call, and the results are
 * checked in the answer or directly on site.board. Each test starts with a new board and a new
 * session name. Most tests obtain their cards from ask or make, which record the session as their
 * maker; site.add creates a card without such a record. A started card has to pass through
 * stopAgent before it can be completed.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { agentLog, git, makeRepo } from "../../../test/bench/index.js";
import { readAgentRun } from "../../integrations/time/agent-runs.js";
import { type OpenBoard, openBoard } from "./board.fixture.js";

const slug = "shop";
let site: OpenBoard;
/** New for each test, because the process counts the cards of each session. */
let session: string;
let sessions = 0;
beforeEach(async () => {
  site = await openBoard();
  session = `agent-${++sessions}`;
});

/**
 * Repeated calls send the same titles and prompts. They still create additional cards, because the
 * dedupe key of a created card is forgotten and a key in use is not handed out twice.
 */
const ask = (count: number) =>
  site.call.agentCreateCards({
    slug,
    session,
    cards: Array.from({ length: count }, (_, index) => ({ title: `Card ${index}`, prompt: "Do it" })),
  });
const make = async (count: number) => (await ask(count)).created.map(({ id }) => id);

/** Ends the agent as if it had finished its work. */
async function stopAgent(cardId: string): Promise<void> {
  await site.ctx.terminalManager.killSession(cardId);
  const sessions = await site.ctx.getSessionManager(slug);
  const owed = (await sessions.get(cardId))?.pendingPrompt ?? [];
  for (const text of owed) await sessions.settlePendingPrompt(cardId, text, false);
  await sessions.endTurn(cardId, "review");
  // agentCompleteCard refuses a card outside Review, so this move is what makes the card ready for
  // completion.
  await site.board.moveCard(cardId, "review");
}

describe("agentCreateCards", () => {
  it("creates cards in the first column, with the project's defaults", async () => {
    await site.ctx.registry.updateMeta(slug, { cardDefaults: { baseRef: "dev", isolation: "direct" } });
    // With Done in front, the test shows that new cards go to the first column by position, not to
    // Backlog by name.
    await site.board.reorderColumns(["done", "backlog", "in-progress", "review"]);
    const { created, refused } = await site.call.agentCreateCards({
      slug,
      session,
      cards: [{ title: " Tax ", prompt: "Fix it", marrowbyIssueKey: "ACME-SHOP-7" }],
    });
    expect(refused).toBe(0);
    expect(await site.board.getCard(created[0]?.id ?? "")).toMatchObject({
      title: "Tax",
      columnId: "done",
      baseRef: "dev",
      isolation: "direct",
      tags: ["by-claude"],
      marrowbyIssueKey: "ACME-SHOP-7",
      dangerouslySkipPermissions: false,
    });
  });

  it("limits a session to 50 cards, even if it sends several requests at once", async () => {
    // takeCardQuota reads and raises the count without awaiting, so the requests can't both see
    // the same remainder. Two get 20 each, and the last gets min(20, 50 - 40) = 10 and has 10
    // refused. Which one comes last isn't fixed, hence the sorting.
    const answers = await Promise.all([ask(20), ask(20), ask(20)]);
    expect(answers.map(({ created }) => created.length).sort()).toEqual([10, 20, 20]);
    expect(answers.map(({ refused }) => refused).sort()).toEqual([0, 0, 10]);
    expect(await ask(3)).toEqual({ created: [], refused: 3 });
    expect(await site.board.getCards()).toHaveLength(50);
  });

  it("keeps the cards that it created before a failure, and counts only those", async () => {
    // Taken before the spy is installed. Otherwise the mock would call itself instead of the real
    // method.
    const create = site.board.createCard.bind(site.board);
    const creating = vi.spyOn(site.board, "createCard");
    // The first card is created and the second fails, so 20 - 1 = 19 are reported as not made.
    // After these two calls the spy passes on to the real method again.
    creating.mockImplementationOnce(create).mockRejectedValueOnce(new Error("disk full"));
    expect(await ask(20)).toMatchObject({ created: [{}], notMade: { count: 19, reason: "disk full." } });
    expect(await site.call.agentCardStatus({ slug, session })).toMatchObject([{ title: "Card 0" }]);
    await ask(20);
    await ask(20);
    // The failed request gave back 19 of its 20, so the count was 1. Two full requests raise it to
    // 41, which leaves 9 of the 50.
    expect((await ask(20)).created).toHaveLength(9);
  });

  it("creates no further card after 20 s, because some clients repeat the request after a minute", async () => {
    let now = performance.now();
    vi.spyOn(performance, "now").mockImplementation(() => now);
    const create = site.board.createCard.bind(site.board);
    vi.spyOn(site.board, "createCard").mockImplementation((...card) => {
      // The clock moves only here, by 8 s for each card. The limit is checked before each card but
      // the first: 8 s and 16 s pass, 24 s doesn't, so three cards are created and two are
      // missing.
      now += 8_000;
      return create(...card);
    });
    const reason = "This takes too long for a single call.";
    expect(await ask(5)).toMatchObject({ created: [{}, {}, {}], notMade: { count: 2, reason } });
  });

  it("accepts a base only if it names a commit", async () => {
    const input = { slug, session, cards: [{ title: "A", prompt: "B" }] };
    const refusal = "No branch or commit draft in the project's repository";
    await expect(site.call.agentCreateCards({ ...input, baseRef: "draft" })).rejects.toThrow(refusal);
    await site.ctx.registry.setRepoPath(slug, await makeRepo({ run: ["checkout --quiet -b work"] }));
    await expect(site.call.agentCreateCards({ ...input, baseRef: "draft" })).rejects.toThrow(refusal);
    await expect(site.call.agentCreateCards({ ...input, baseRef: "--all" })).rejects.toThrow("No branch");
    // The base is checked before the quota is taken and before the first card is created, so a
    // refused base leaves nothing behind.
    expect(await site.board.getCards()).toEqual([]);

    await site.call.agentCreateCards({ ...input, baseRef: "main" });
    // Without a named base, the card gets the branch that is checked out in the repository, here
    // work.
    await site.call.agentCreateCards(input);
    expect((await site.board.getCards()).map(({ baseRef }) => baseRef)).toEqual(["main", "work"]);
  });

  it.each(["acme-7", "ACME", "ACME-", "7-7"])(
    "explains why it refuses the ticket key %s",
    async (marrowbyIssueKey) => {
      const cards = [{ title: "A", prompt: "B", marrowbyIssueKey }];
      await expect(site.call.agentCreateCards({ slug, session, cards })).rejects.toThrow(
        "A Marrowby ticket key looks like ACME-SHOP-42",
      );
    },
  );
});

describe("a session's own cards", () => {
  it("are the only ones that it can run", async () => {
    const mine = (await make(1))[0] ?? "";
    // Created outside agentCreateCards, so no session is recorded as its maker.
    const other = await site.add("Theirs");
    const refusal = (id: string) =>
      `Card ${id} was not made by this session; it can run only the cards it made`;
    const agent = { slug, session, cardId: other };
    const { call } = site;
    // Functions rather than promises, so that each request starts only when its rejection is
    // awaited. The last two show that both ends of a dependency must belong to the session.
    for (const attempt of [
      () => call.agentStartCard(agent),
      () => call.agentCompleteCard(agent),
      () => call.agentRunStart(agent),
      () => call.agentRunEnd(agent),
      () => call.agentAddDependency({ ...agent, after: mine }),
      () => call.agentAddDependency({ ...agent, cardId: mine, after: other }),
    ]) {
      await expect(attempt()).rejects.toMatchObject({ code: "FORBIDDEN", message: refusal(other) });
    }
    const stranger = { ...agent, session: "someone", cardId: mine };
    await expect(call.agentStartCard(stranger)).rejects.toThrow(refusal(mine));
  });

  it("can wait for each other, but not in a circle", async () => {
    const [a = "", b = "", c = ""] = await make(3);
    const wait = (cardId: string, after: string) =>
      site.call.agentAddDependency({ slug, session, cardId, after });
    await expect(wait(a, a)).rejects.toThrow("A card cannot wait for itself");
    await wait(b, a);
    // Asking twice is accepted and stores one dependency, as the list below shows.
    await wait(b, a);
    await wait(c, b);
    // The loop is found through the card between them: c waits for b, and b waits for a.
    await expect(wait(a, c)).rejects.toThrow(`${c} already waits for ${a}; that would be a loop`);
    expect(await site.board.getDependencies()).toEqual([
      { from: a, to: b },
      { from: b, to: c },
    ]);
    await site.board.moveCard(a, "done");
    // The status leaves out only dependencies on cards in Done. A dependency on the deleted card
    // would still be listed for c, so the empty list below shows that it went with the card.
    await site.board.deleteCard(b);
    expect(await site.call.agentCardStatus({ slug, session })).toEqual([
      { id: a, title: "Card 0", column: "Done", session: null, activity: null, waitsFor: [] },
      { id: c, title: "Card 2", column: "Backlog", session: null, activity: null, waitsFor: [] },
    ]);
  });

  it("start from Backlog and are completed from Review", async () => {
    await site.ctx.registry.setRepoPath(slug, await makeRepo());
    const cardId = (await make(1))[0] ?? "";
    const agent = { slug, session, cardId };
    await expect(site.call.agentCompleteCard(agent)).rejects.toThrow(`Card ${cardId} is not in Review`);
    expect(await site.call.agentStartCard(agent)).toEqual({ ok: true });
    expect(await site.columnOf(cardId)).toBe("in-progress");
    // The call can return before the agent's process has written its log, so the test polls for
    // the entry.
    await expect
      .poll(() => agentLog(site.sandbox.agentDir).some(({ event }) => event === "start"))
      .toBe(true);

    await stopAgent(cardId);
    await expect(site.call.agentStartCard(agent)).rejects.toThrow(`Card ${cardId} is not in Backlog`);
    // The repository has no such branch. Completion falls back to main and says so in its note.
    await site.board.updateCard(cardId, { baseRef: "topic" });
    const worktree = join(site.sandbox.worktreeDir, cardId);
    await writeFile(join(worktree, "new.txt"), "new\n");
    // A file that was never committed blocks completion and leaves the card in Review, so the same
    // request succeeds after the commit.
    await expect(site.call.agentCompleteCard(agent)).rejects.toThrow(
      `never committed: new.txt. Commit it in ${worktree}, then complete the card again.`,
    );
    await git(worktree, "add", "new.txt");
    await git(worktree, "commit", "--quiet", "--message=New");
    const note = "The base branch 'topic' is gone, so the work is on 'main'.";
    expect(await site.call.agentCompleteCard(agent)).toEqual({ ok: true, note });
    expect(await site.columnOf(cardId)).toBe("done");
  });

  it("tell the agent if completing them has changed nothing", async () => {
    await site.ctx.registry.setRepoPath(slug, await makeRepo());
    const cardId = (await make(1))[0] ?? "";
    const agent = { slug, session, cardId };
    await site.call.agentStartCard(agent);
    await stopAgent(cardId);
    expect(await site.call.agentCompleteCard(agent)).toEqual({
      ok: true,
      isUnmerged: true,
      note: "Nothing to merge: this card changed no file.",
    });
  });

  it("count the time that the agent works on them itself", async () => {
    const cardId = (await make(1))[0] ?? "";
    const agent = { slug, session, cardId };
    await expect(site.call.agentRunEnd(agent)).rejects.toThrow(
      `Card ${cardId} has no run to end; call board_run_start first`,
    );
    const { startedAt } = await site.call.agentRunStart({ ...agent, agent: "reviewer" });
    const ended = await site.call.agentRunEnd({ ...agent, tagIds: [7] });
    expect(ended).toEqual({ startedAt, endedAt: expect.any(String) });
    expect(await readAgentRun(slug, cardId)).toMatchObject({
      agent: "reviewer",
      timeLogDraft: { description: "", tagIds: [7] },
    });
    await site.board.deleteCard(cardId);
    // The record of who made a card outlives the card. The session therefore passes the ownership
    // check, and the missing card causes the error.
    await expect(site.call.agentRunStart(agent)).rejects.toThrow(`No card ${cardId} on this board`);
  });

  it("keep their owner if the agent works on them", async () => {
    await site.ctx.registry.updateMeta(slug, { teamworkProjectId: 1 });
    site.ctx.teamwork.me = async () => ({ id: 4, name: "Kim" });
    const [taken = "", free = ""] = await make(2);
    await site.board.updateCard(taken, { primaryAssigneeUserId: 9, primaryAssigneeName: "Lee" });
    // Starting a run makes the current Teamwork user the owner only of a card that has none.
    for (const cardId of [taken, free]) await site.call.agentRunStart({ slug, session, cardId });
    const owners = (await site.board.getCards()).map((card) => card.primaryAssigneeName);
    expect(owners).toEqual(["Lee", "Kim"]);
  });
});

it("agentAddNote keeps all notes that several agents add at once", async () => {
  const cardId = await site.add("One");
  const texts = ["first", "second", "third"];
  // If each request read the notes and wrote them back independently, the last one would overwrite
  // the others.
  await Promise.all(texts.map((text) => site.call.agentAddNote({ slug, cardId, text })));
  const notes = (await site.board.getCard(cardId))?.notes ?? "";
  expect(notes.match(/\*\*Claude, \d{4}-\d\d-\d\d \d\d:\d\d:\*\* \w+/g)).toHaveLength(3);
  // The pattern above counts only stamped notes. This shows that they are three different ones,
  // not one text repeated.
  for (const text of texts) expect(notes).toContain(text);
  await expect(site.call.agentAddNote({ slug, cardId: "none", text: "x" })).rejects.toMatchObject({
    code: "NOT_FOUND",
    message: "No card none on this board",
  });
});
