/*
 * Tests how a lead agent plans, starts and completes other cards, by calling handleBoardTool with
 * the procedures of a test server behind it. Each test gets a new git repository, board and
 * session from beforeEach, and reaches them through the shared variables. Most tests create cards
 * with makeCards, and those about an agent's state use leave to give a card a worktree and a
 * session. Then they set the state of the session, the terminal or git, and check both the text
 * for the agent and what happened to the cards.
 */
import { mkdir, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { agentProjectDir } from "../../server/agents/conversation/find-conversation.js";
import { commit, makeColleague } from "../../server/agents/merging/card.fixture.js";
import { startedAfter } from "../../server/agents/session/auto-advance.js";
import { withCardLock } from "../../server/agents/session/card-lock.js";
import { type OpenBoard, openBoard } from "../../server/api/board/board.fixture.js";
import type { SessionManager } from "../../server/store/sessions/session-manager.js";
import { git, makeRepo } from "../../test/bench/index.js";
import type { BoardApi } from "./board-api.js";
import { handleBoardTool } from "./handle-board-tool.js";

const slug = "shop";
let site: OpenBoard;
let repo: string;
let sessions: SessionManager;
let lead: (tool: string, args?: Record<string, unknown>) => Promise<string>;
/**
 * Gives each test its own session name, lead-1, lead-2 and so on, so that cards made by one lead
 * don't belong to the next.
 */
let count = 0;

/** The tools of an agent that leads other cards, with the server's own procedures behind them. */
beforeEach(async () => {
  repo = await makeRepo({ origin: true });
  site = await openBoard({ repo, meta: { pushOnComplete: true } });
  sessions = await site.ctx.getSessionManager(slug);
  const { call } = site;
  const agent = { slug, session: `lead-${++count}` };
  // Only the methods that these tests need are here, and the cast below hides the gaps from the
  // compiler. A test that calls board_list_cards has to add getCards first. Some methods also drop
  // arguments: runEnd passes no description or tags, and createCards no base branch.
  const api: Partial<BoardApi> = {
    getColumns: () => call.getColumns({ slug }),
    createCards: (cards) => call.agentCreateCards({ ...agent, cards }),
    cardStatus: () => call.agentCardStatus(agent),
    addDependency: (cardId, after) => call.agentAddDependency({ ...agent, cardId, after }),
    startCard: (cardId) => call.agentStartCard({ ...agent, cardId }),
    completeCard: (cardId) => call.agentCompleteCard({ ...agent, cardId }),
    runStart: (cardId) => call.agentRunStart({ ...agent, cardId }),
    runEnd: (cardId) => call.agentRunEnd({ ...agent, cardId }),
  };
  // The lead has no card of its own, so board_add_note would be refused here.
  lead = (tool, args = {}) => handleBoardTool(api as BoardApi, undefined, tool, args);
});

/** Creates cards through the lead's tools, and returns their ids. */
async function makeCards(...titles: string[]): Promise<string[]> {
  await lead("board_create_cards", { cards: titles.map((title) => ({ title, prompt: `Do ${title}` })) });
  // The answer to creating is a sentence, so the ids are read from the status and matched by
  // title. Titles therefore have to differ within a test. A title that isn't found gives "".
  const made: { id: string; title: string }[] = JSON.parse(await lead("board_card_status"));
  return titles.map((title) => made.find((card) => card.title === title)?.id ?? "");
}

/** Moves a card to Review, with unfinished work in its worktree. */
async function leave(cardId: string): Promise<string> {
  const worktree = join(site.sandbox.worktreeDir, cardId);
  await git(repo, "worktree", "add", "--quiet", "-b", `plenara/${cardId}`, worktree);
  // The change stays uncommitted on purpose. A test that later finds "half" on main thus shows
  // that completing took it along.
  await writeFile(join(worktree, "README.md"), "half\n");
  await site.board.moveCard(cardId, "review");
  await sessions.create(cardId, worktree);
  return worktree;
}

/**
 * These texts follow "The agent of card <id> " in the refusals that the table below expects.
 */
const stopped = "was stopped in the middle of its work. Ask the user to resume or complete it.";
const still =
  "stands still, and has not said that it is done. Ask the user to have it go on, or to complete the card.";
const asks = "asks something in its terminal and waits. Ask the user to answer it there.";
/**
 * Makes the server believe that terminals are running. Without it, a turn that was broken off
 * counts as stopped, and with it as standing still.
 */
const live = () => vi.spyOn(site.ctx.terminalManager, "isAlive").mockReturnValue(true);
/** The agent starts a turn, and then its screen stops changing. */
const breakOff = async (id: string) => {
  await sessions.beginTurn(id);
  await sessions.breakTurnOff(id, "review");
};
// Each row names a case, brings the agent's session into that state and gives the refusal. An
// empty refusal means that the card can be completed.
it.each<[string, (cardId: string) => Promise<unknown>, string]>([
  ["has finished", (id) => sessions.endTurn(id, "review"), ""],
  ["is known by nobody", (id) => sessions.remove(id), ""],
  ["has crashed", (id) => sessions.beginTurn(id).then(() => sessions.setState(id, "failed")), stopped],
  [
    "was paused while it worked",
    (id) => sessions.beginTurn(id).then(() => sessions.setState(id, "paused")),
    stopped,
  ],
  ["was stopped by Escape", (id) => breakOff(id).then(live), still],
  [
    "has reached a limit",
    (id) => sessions.beginTurn(id).then(() => sessions.endTurn(id, "review", "Limit reached")),
    'ended with "Limit reached". Ask the user to have it go on, or to complete the card.',
  ],
  [
    "has reached one, and has gone on since",
    async (id) => {
      // A clean end of a later turn replaces the limit that the earlier turn reported.
      await sessions.endTurn(id, "review", "Limit reached");
      await sessions.beginTurn(id);
      await sessions.endTurn(id, "review");
    },
    "",
  ],
  ["was stopped by Escape and has ended since", breakOff, stopped],
  [
    "was slow to report that it has finished",
    (id) => breakOff(id).then(() => sessions.endTurn(id, "review")),
    "",
  ],
  [
    "reported so while it was being checked",
    async (id) => {
      // The reports arrive in the wrong order here: the break comes after the turn has ended, and
      // must not undo the finish.
      await sessions.beginTurn(id);
      await sessions.endTurn(id, "review");
      await sessions.breakTurnOff(id, "review");
    },
    "",
  ],
  [
    "shows a menu",
    async (id) => {
      // The turn is still open and the terminal alive, so only needsInput tells this case from an
      // agent at work.
      await sessions.beginTurn(id);
      live();
      vi.spyOn(site.ctx.terminalManager, "needsInput").mockReturnValue(true);
    },
    asks,
  ],
  ["never got its prompt", (id) => sessions.addPendingPrompt(id, "Do it"), stopped],
  [
    "was just told more",
    async (id) => {
      // An open turn in a live terminal means that the agent is working, even though its card is
      // in Review.
      await sessions.beginTurn(id);
      live();
    },
    "is at work again. Wait until board_card_status says review.",
  ],
])("completes a card only if its agent has finished: one that %s", async (_, prepare, refusal) => {
  const [first = "", next = ""] = await makeCards("Import", "Export");
  await lead("board_add_dependency", { cardId: next, after: first });
  await leave(first);
  await prepare(first);
  // Holds in every row: a card in Review isn't done yet, so the waiting card can't start, whatever
  // state the agent is in.
  const starting = expect(lead("board_start_card", { cardId: next })).rejects;
  await starting.toThrow(`It waits for "Import" (${first}).`);

  // Not awaited here, because the rows with a refusal expect this promise to reject and the others
  // need its value.
  const answer = lead("board_complete_card", { cardId: first });
  if (refusal) {
    await expect(answer).rejects.toThrow(`The agent of card ${first} ${refusal}`);
    // A refusal must leave everything as it was: nothing is merged, and the waiting card stays in
    // Backlog.
    expect(await git(repo, "show", "main:README.md")).not.toBe("half");
    expect(await site.columnOf(next)).toBe("backlog");
    return;
  }
  expect(await answer).toBe(
    `Completed card ${first}: it is in Done and its branch is merged. Started: "Export" (${next}).`,
  );
  expect(await git(repo, "show", "main:README.md")).toBe("half");
  // The agent of the next card has just started.
  const tooEarly = `Card ${next} is not in Review. The agent of card ${next} is at work. Wait until`;
  await expect(lead("board_complete_card", { cardId: next })).rejects.toThrow(tooEarly);
  // Completing the first card started a session for this one, which has to be ended with the test.
  await site.ctx.terminalManager.killSession(next);
});

// Each row puts the user's checkout into a state that completing must not disturb. The patterns
// end with $, because the last sentence tells the agent what to ask the user for.
it.each<[string, () => Promise<unknown>, RegExp]>([
  [
    "a merge",
    async () => {
      await git(repo, "checkout", "--quiet", "-b", "side");
      await commit(repo, { "side.txt": "side" });
      await git(repo, "checkout", "--quiet", "main");
      // Without --no-ff, git would fast-forward main to side, and no unfinished merge would be
      // left behind.
      await git(repo, "merge", "--no-commit", "--no-ff", "side");
    },
    /a git merge is not finished\. Ask the user to finish it, then complete again\.$/,
  ],
  [
    "an edit",
    () => writeFile(join(repo, "README.md"), "open\n"),
    /README\.md\)\. .*Ask the user to commit or stash them, then complete again\.$/,
  ],
  [
    "their own commits, which conflict with a colleague's",
    async () => {
      // The own commit isn't pushed, while the colleague's is. Both write a.txt, so main and its
      // remote have moved apart and can't be joined without a conflict.
      await commit(repo, { "a.txt": "own" });
      const colleague = await makeColleague(repo);
      await commit(colleague, { "a.txt": "theirs" });
      await git(colleague, "push", "--quiet");
    },
    /both moved .* Ask the user to reconcile them, or to complete the card\.$/,
  ],
  [
    "their name, which git doesn't know",
    () => writeFile(join(site.sandbox.home, ".gitconfig"), "[user]\n\tuseConfigOnly = true\n"),
    /Ask the user to run `git config .*` with theirs\. Then complete again\.$/,
  ],
  [
    "a lock that a git has kept there for long",
    async () => {
      const lock = join(repo, ".git/index.lock");
      await writeFile(lock, "");
      // Sets the time of the last change back, so that the lock looks old and not like that of a
      // git command that is running now.
      await utimes(lock, new Date(), new Date(2026, 0, 31));
    },
    /Ask the user to delete that file if no git command is running there any more\. Then complete again\.$/,
  ],
])("doesn't touch what the user is doing in their own checkout: %s", async (_, begin, refusal) => {
  const [cardId = ""] = await makeCards("Import");
  await leave(cardId);
  // The agent has finished properly, so a refusal can only come from the checkout. For the same
  // reason the state is set up last, when the worktree already exists.
  await sessions.endTurn(cardId, "review");
  await begin();
  await expect(lead("board_complete_card", { cardId })).rejects.toThrow(refusal);
  expect(await site.columnOf(cardId)).toBe("review");
});

it("has a conflict resolved in the card's worktree, not in the user's checkout", async () => {
  const [cardId = ""] = await makeCards("Import");
  const worktree = await leave(cardId);
  await sessions.endTurn(cardId, "review");
  // Main changes the same file after the card's branch was made, so "other" and the card's "half"
  // conflict.
  await commit(repo, { "README.md": "other\n" });
  await expect(lead("board_complete_card", { cardId })).rejects.toThrow(
    `Make the branch merge cleanly in ${worktree} and commit it there, then complete again. Don't merge into the base`,
  );
});

it("reports the cards that are about to start, but none that also waits for others", async () => {
  const [first = "", next = "", other = "", later = ""] = await makeCards("Import", "Export", "Tax", "Bill");
  // Export waits for Import alone, and Bill for both Import and Tax. Finishing Import may
  // therefore start Export but not Bill.
  for (const [cardId, after] of [
    [next, first],
    [later, first],
    [later, other],
  ]) {
    await lead("board_add_dependency", { cardId, after });
  }
  // Empty until the callback of the lock runs and puts the promise's resolve function here.
  // Calling it then releases the lock.
  let start = () => {};
  // Holding the card's lock stops its start halfway, which makes the short state "starting"
  // visible to the test.
  const held = withCardLock(next, () => new Promise<void>((resolve) => (start = resolve)));
  await site.call.moveCard({ slug, cardId: first, toColumnId: "done" });
  const waiting = { cardId: next, title: "Export" };
  // The move has returned, but the start goes on in the background, so the state is polled.
  await expect.poll(() => startedAfter(first, 0)).toMatchObject({ started: [], starting: [waiting] });
  start();
  await held;
  expect(await startedAfter(first)).toMatchObject({
    started: [waiting],
    starting: [],
    refused: [],
    left: [],
  });
  await site.ctx.terminalManager.killSession(next);
});

it("reads what a card's agent asked, and says how a plan continues after a finished card", async () => {
  const [asking = "", next = ""] = await makeCards("Import", "Export");
  const worktree = await leave(asking);
  // This id has to match the name of the conversation file written below, or the status finds
  // nothing to read.
  await sessions.setClaudeSession(asking, "c0ffee");
  await sessions.endTurn(asking, "review");
  const folder = await agentProjectDir(worktree);
  await mkdir(folder, { recursive: true });
  // Builds one line of a conversation file, which holds one JSON object per line.
  const said = (text: string) =>
    `${JSON.stringify({ type: "assistant", message: { content: [{ type: "text", text }] } })}\n`;
  const question = "No ticket fits. Shall I create one, or is it SHOP-7?";
  await writeFile(join(folder, "c0ffee.jsonl"), said("First.") + said(`${"x".repeat(600)} ${question}`));
  const [status] = JSON.parse(await lead("board_card_status"));
  expect(status.activity).toMatch(
    /^Its agent said: x+ No ticket fits\. Shall I create one, or is it SHOP-7\?$/,
  );
  // Only the last message counts, and of it the last 500 characters: the question takes 52 and the
  // space 1, which leaves 447 of the 600 x. The end is kept because the question stands there.
  expect(status.activity).toHaveLength("Its agent said: ".length + 500);

  await site.board.moveCard(asking, "done");
  expect(await lead("board_add_dependency", { cardId: next, after: asking })).toBe(
    `Card ${next} now waits for ${asking}. ${asking} is done already: start ${next} with board_start_card.`,
  );
  // A dependency on a finished card isn't listed as waiting. Import was created first, so index 1
  // is Export.
  expect(JSON.parse(await lead("board_card_status"))[1]).toMatchObject({ id: next, waitsFor: [] });
  await site.board.moveCard(asking, "trash");
  await expect(lead("board_add_dependency", { cardId: next, after: asking })).rejects.toThrow(
    "is in the trash",
  );
});

it.each<[string, string | null, boolean]>([
  ["in a menu", "c0ffee", true],
  ["at its end, where it keeps no conversation", null, false],
])(
  "reads a question that a card's agent only asks on its screen: %s",
  async (_, conversation, needsInput) => {
    const [cardId = ""] = await makeCards("Import");
    await leave(cardId);
    // In the second row the session has no conversation, so the screen is the only source. In the
    // first row the menu is what makes the screen count.
    if (conversation) await sessions.setClaudeSession(cardId, conversation);
    await sessions.endTurn(cardId, "review");
    const { terminalManager } = site.ctx;
    live();
    vi.spyOn(terminalManager, "needsInput").mockReturnValue(needsInput);
    // The frame, the empty row and the rule below it must all be gone from the activity, with only
    // the two lines of text left.
    const screen =
      "│ With or without tax?   │\n│                        │\n│ ❯ 1. With              │\n──────────\n\n";
    vi.spyOn(terminalManager, "screenText").mockReturnValue(screen);
    const [status] = JSON.parse(await lead("board_card_status"));
    expect(status.activity).toBe("Its agent's terminal shows: With or without tax?\n❯ 1. With");
  },
);

it("creates no card twice after a partial failure", async () => {
  // Bound before the spy replaces the method, so that the mocks call the real one and not
  // themselves.
  const create = site.board.createCard.bind(site.board);
  const creating = vi.spyOn(site.board, "createCard");
  // The response for the second card gets lost, but the card was created.
  creating.mockImplementationOnce(create).mockImplementationOnce(async (...card) => {
    await create(...card);
    throw new Error("The team cloud did not answer within 30 s.");
  });
  const cards = ["One", "Two", "Three"].map((title) => ({ title, prompt: "Do it" }));
  // Two is counted as not made although it is on the board, because its answer was lost. The agent
  // will therefore ask for it again.
  expect(await lead("board_create_cards", { cards })).toMatch(
    /^Created 1 card in Backlog: \w+ One\. 2 more were not made: The team cloud did not answer within 30 s\. Try again with these alone\.$/,
  );
  // The repeated request must recognise the Two that already exists and add only Three.
  await lead("board_create_cards", { cards: cards.slice(1) });
  const titles = async () => (await site.board.getCards()).map(({ title }) => title).sort();
  expect(await titles()).toEqual(["One", "Three", "Two"]);
  // Days later, the same text is a new request.
  await lead("board_create_cards", { cards: cards.slice(1, 2) });
  // That match is good for one repeat only. Asking for Two once more makes a second card.
  expect(await titles()).toEqual(["One", "Three", "Two", "Two"]);
});

it("logs the hours of a run that ends after its card is done, and leaves finishing the lead's own work to the user", async () => {
  // Replaced so that no time is really logged, and the test can see whether logging was asked for.
  const cardDone = vi.spyOn(site.ctx.timeAutoLog, "cardDone").mockReturnValue(undefined);
  const [own = "", late = ""] = await makeCards("Own", "Late");
  for (const cardId of [own, late]) await lead("board_run_start", { cardId });
  // The card reaches Done while its run is still open, so ending the run has to trigger the
  // logging.
  await site.board.moveCard(late, "done");
  expect(await lead("board_run_end", { cardId: late })).toContain(
    "The card is already in Done, so Plenara logs the time now",
  );
  expect(cardDone).toHaveBeenCalledWith(slug, expect.anything(), late);
  // The pattern ends at "Done." to show that the sentence about logging now is missing for a card
  // that isn't done.
  expect(await lead("board_run_end", { cardId: own })).toMatch(/reaches Done\.$/);
  await expect(lead("board_complete_card", { cardId: own })).rejects.toThrow(
    "is not in Review. Its run has ended. If the work is done, ask the user to move the card to Done; don't start it.",
  );
});
