/*
 * Stops agents in several ways, starts them again, and checks in the agents' own log which prompts
 * they got and in how many conversations. The tests act through the server's API; begin brings a
 * new card's agent to a known point, stopIt and bringBack do the rest. logOf narrows the sandbox's
 * shared log to one card, and promptsSentTo and conversationsOf read from that, while the site's
 * card and record give column and state. Prompts add up over restarts, so a test has to skip the
 * earlier ones before it compares.
 */
import { describe, expect, it } from "vitest";
import { type AgentSettings, agentEvent, agentLog, steerAgent } from "../bench/index.js";
import { hideTmux, openSite, type SessionServer, type Site, waitForColumn } from "./session-server.js";

/*
 * However an agent was stopped and started again, it keeps its conversation, gets any prompt that it hasn't received
 * yet, and continues. Resuming an agent that had finished sends it nothing.
 */

const CONTINUE = "Continue with the task.";
const slug = "site";

/**
 * How far the agent has come when it is stopped. In "not told yet" its process runs, but the
 * prompt hasn't reached it.
 */
type Work = "at work" | "finished" | "not told yet";
type Stop = "pause" | "backlog" | "trash" | "complete";
type StartMethod = "start" | "start all" | "resume";

/**
 * Nothing here releases "never", so the first agent stays at work until it is stopped. It writes
 * its file before it waits, and the "complete" stop depends on that file.
 */
const PROMPTS: Record<Work, string> = {
  "at work": "write: new.txt a\nuntil: never",
  finished: "write: new.txt a\nreply: Done.",
  "not told yet": "reply: Late.",
};

/**
 * The callback has to do the reading itself, because it is called again for each attempt. A value
 * read beforehand would never change.
 */
const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 60_000 });

/**
 * Only the start entries are matched by folder, so the card's processes are found first and then
 * everything that they logged. A restarted card has several pids, and the entries from before and
 * after the stop are all included.
 */
function logOf({ sandbox }: Site, cardId: string) {
  const log = agentLog(sandbox.agentDir);
  const pids = log
    .filter(({ event, cwd, terminal }) => event === "start" && terminal && String(cwd).endsWith(cardId))
    .map(({ pid }) => pid);
  return log.filter(({ pid }) => pids.includes(pid));
}

const promptsSentTo = (site: Site, cardId: string) =>
  logOf(site, cardId)
    .filter(({ event }) => event === "prompt")
    .map(({ text }) => text);

/**
 * An agent that resumes reports "ready" again with the same session ID, which the set counts once.
 * A size of 2 therefore means that a new conversation was begun.
 */
const conversationsOf = (site: Site, cardId: string) =>
  new Set(logOf(site, cardId).flatMap(({ event, sessionId }) => (event === "ready" ? [sessionId] : [])));

async function begin(site: Site, { api }: SessionServer, work: Work): Promise<string> {
  const cardId = await site.addCard({ prompt: PROMPTS[work], title: work });
  await api.session.start.mutate({ slug, cardId });
  // The "until" order shows that the agent has read its prompt and now waits. For the other kinds
  // a started process is enough here; "not told yet" also needs a start delay, set by the caller,
  // to hold the prompt back.
  const isThere = ({ event, verb }: { event: string; verb?: unknown }) =>
    work === "at work" ? event === "order" && verb === "until" : event === "start";
  await eventually(() => logOf(site, cardId).some(isThere)).toBe(true);
  // The start entry says nothing about the end of the turn, so a finished agent needs this second
  // wait.
  if (work === "finished") await eventually(async () => (await site.record(cardId))?.state).toBe("review");
  return cardId;
}

async function stopIt({ api }: SessionServer, cardId: string, stop: Stop): Promise<void> {
  switch (stop) {
    case "pause":
      await api.session.stop.mutate({ slug, taskId: cardId });
      return;
    case "backlog":
      await api.board.moveCard.mutate({ slug, cardId, toColumnId: "backlog" });
      return;
    // The card is taken out of the trash again, so that it can be started from the backlog.
    case "trash":
      await api.board.trashCard.mutate({ slug, cardId });
      await api.board.moveCard.mutate({ slug, cardId, toColumnId: "backlog" });
      return;
    // This doesn't stop the agent. The new file of the "at work" prompt is untracked, so the
    // approval comes back blocked, and the card must belong to such an agent.
    case "complete":
      expect(await api.session.approve.mutate({ slug, taskId: cardId })).toMatchObject({
        blocked: "untrackedFiles",
      });
  }
}

async function bringBack({ api }: SessionServer, cardId: string, door: StartMethod): Promise<void> {
  if (door === "start") await api.session.start.mutate({ slug, cardId });
  else if (door === "resume") await api.session.resume.mutate({ slug, taskId: cardId });
  else expect((await api.session.startAll.mutate({ slug })).started).toContain(cardId);
}

/**
 * What follows when the agent is started again: the prompts that it gets, the card's column and the session's state.
 */
type After = [told: string[], columnId: string, state: string];
const goesOn: After = [[CONTINUE], "in-progress", "running"];

describe("an agent", () => {
  // Each row is a stop, a way to start again and the outcome. The way matters for a finished agent
  // in the backlog: "start all" sends it the continue prompt and moves it to review, while
  // "resume" leaves the card where it is.
  it.each<[Work, [Stop, StartMethod, After][]]>([
    [
      "at work",
      [
        ["pause", "resume", goesOn],
        ["pause", "start", goesOn],
        ["backlog", "start", goesOn],
        ["backlog", "start all", goesOn],
        ["backlog", "resume", goesOn],
        ["trash", "start", goesOn],
      ],
    ],
    [
      "finished",
      [
        ["pause", "resume", [[], "review", "review"]],
        ["backlog", "start all", [[CONTINUE], "review", "review"]],
        ["backlog", "resume", [[], "backlog", "review"]],
      ],
    ],
    [
      "not told yet",
      [
        ["pause", "resume", [[PROMPTS["not told yet"]], "review", "review"]],
        ["backlog", "start", [[PROMPTS["not told yet"]], "review", "review"]],
      ],
    ],
  ])("continues its conversation after a stop (%s)", async (work, rows) => {
    const site = await openSite();
    const server = await site.serve();
    const steer = (settings: AgentSettings) => steerAgent(site.sandbox.agentDir, settings);
    // Without the delay, the agents would finish before the test checks them.
    if (work === "at work") steer({ replyDelayMs: 600_000 });
    const cards: string[] = [];
    for (const [stop, door, [received]] of rows) {
      // This is set again for each row, since the delay is removed below before the restart. Ten
      // minutes outlast the polls, so the prompt can't arrive before the stop.
      if (work === "not told yet") steer({ startDelayMs: 600_000 });
      const cardId = await begin(site, server, work);
      await stopIt(server, cardId, stop);
      cards.push(cardId);
      // An agent at work has one prompt by now, so slice(1) leaves only what the restart sent. One
      // that wasn't told yet has none, and slice(0) shows its late first prompt.
      const before = promptsSentTo(site, cardId).length;
      steer({ startDelayMs: 0 });
      await bringBack(server, cardId, door);
      // The label stands on both sides of the comparison, so that a failure names its row.
      const what = `${stop}, then ${door}`;
      await eventually(() => [what, promptsSentTo(site, cardId).slice(before)]).toEqual([what, received]);
    }
    // Each row added one card, so the positions in both lists agree.
    for (const [at, [stop, door, [, columnId, state]]] of rows.entries()) {
      const cardId = cards[at] ?? "";
      const what = `${stop}, then ${door}`;
      await eventually(async () => [
        what,
        (await site.card(cardId))?.columnId,
        (await site.record(cardId))?.state,
      ]).toEqual([what, columnId, state]);
      expect([what, conversationsOf(site, cardId).size]).toEqual([what, 1]);
    }
  });

  it("keeps working if completing its card only led to a question", async () => {
    const site = await openSite();
    const server = await site.serve();
    const cardId = await begin(site, server, "at work");
    await stopIt(server, cardId, "complete");
    expect([await site.card(cardId), await site.record(cardId)]).toMatchObject([
      { columnId: "in-progress" },
      { state: "running", turn: "open" },
    ]);
  });

  it("continues by itself after a power cut, unless it had finished", async () => {
    const site = await openSite();
    // Without tmux, the agents end with the server.
    hideTmux(site.sandbox);
    const first = await site.serve();
    const working = await begin(site, first, "at work");
    const asked = await begin(site, first, "at work");
    await stopIt(first, asked, "complete");
    const finished = await begin(site, first, "finished");
    // begin has waited for the session's state only. The card's column is read separately, and it
    // must be settled before the crash.
    await waitForColumn(site, finished, "review");
    await first.crash();
    await site.serve();
    for (const cardId of [working, asked]) {
      // No call starts these agents again, so the second prompt comes from the new server itself.
      // Comparing the whole list also shows that the first prompt isn't repeated.
      await eventually(() => promptsSentTo(site, cardId)).toEqual([PROMPTS["at work"], CONTINUE]);
      expect(await site.card(cardId)).toMatchObject({ columnId: "in-progress" });
    }
    // This is read last because a missing prompt means little until the other two have continued.
    expect([promptsSentTo(site, finished), (await site.record(finished))?.state]).toEqual([
      [PROMPTS.finished],
      "review",
    ]);
  });
});

it("gets the text of a second start after its first prompt", async () => {
  const site = await openSite();
  const { api } = await site.serve();
  const cardId = await site.addCard({ prompt: "reply: Blue." });
  await api.session.start.mutate({ slug, cardId });
  // The first start isn't waited for, so the second text may come while the agent is still busy
  // with the first. Both must arrive, in this order.
  await api.session.start.mutate({ slug, cardId, promptOverride: "reply: Green." });
  await eventually(() => promptsSentTo(site, cardId)).toEqual(["reply: Blue.", "reply: Green."]);
  await waitForColumn(site, cardId, "review");
});

it("sends a changed prompt to the same conversation, or to a new one if the user starts over", async () => {
  const site = await openSite();
  const server = await site.serve();
  const cardId = await begin(site, server, "at work");
  await stopIt(server, cardId, "backlog");
  await server.api.board.updateCard.mutate({ slug, cardId, updates: { prompt: "reply: Blue." } });
  await bringBack(server, cardId, "start");
  // The changed prompt takes the place of the usual request to continue.
  await eventually(() => promptsSentTo(site, cardId).slice(1)).toEqual(["reply: Blue."]);
  expect(conversationsOf(site, cardId).size).toBe(1);
  await waitForColumn(site, cardId, "review");

  await server.api.session.stop.mutate({ slug, taskId: cardId });
  // The card's prompt is still "reply: Blue.", so it is sent a second time as the third prompt in
  // total, now in a second conversation.
  await server.api.session.start.mutate({ slug, cardId, afresh: true });
  await eventually(() => promptsSentTo(site, cardId).slice(2)).toEqual(["reply: Blue."]);
  expect(conversationsOf(site, cardId).size).toBe(2);
  await agentEvent(site.sandbox.agentDir, "turn-end");
});
