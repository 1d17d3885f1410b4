/*
 * Lets two machines work on the same card through one shared test cloud, and checks whose card it
 * is afterwards and what each user is told. A test switches sides with `use()`, acts through the
 * app's procedures, and then reads the cloud's own row with `rowOf`. A `tick()` gives a machine
 * the chance to notice what the other one did, so it comes before most checks of what a user is
 * told. Cards started on `a` are expected under a name of Ann, those started on `b` under one of
 * Bob. The machines and the cloud are opened anew before each test.
 */
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { TeamCloud } from "../../test/bench/index.js";
import { createCard } from "../agents/cards/create-card.js";
import { recordAgentCard } from "../api/board/agent-cards.js";
import { setConfig } from "../api/machine/config/procedures.js";
import { wait } from "../lib/wait.js";
import { openStarts } from "../store/sessions/open-starts.js";
import { reattachTmuxSessions, restartInterruptedStarts, resumeInterruptedSessions } from "./recovery.js";
import { type Machine, openTwoMachines } from "./two-machines.fixture.js";

const slug = "shop";
let cloud: TeamCloud;
let a: Machine;
let b: Machine;

beforeEach(async () => {
  ({ cloud, a, b } = await openTwoMachines());
});

/**
 * Gives the row itself and not a copy. Some tests change the cloud's data through it with
 * `Object.assign`, and a test that needs an earlier state must copy it first.
 */
const rowOf = (cardId: string) => cloud.projects.get(slug)?.cards.find(({ id }) => id === cardId);

/**
 * Creates the card through `a`, even if a test has switched to `b` before.
 */
async function addCard(prompt = "until: never"): Promise<string> {
  return (await createCard(a.ctx, { slug, origin: "form", card: { title: "Tax", prompt, autoReview: true } }))
    .id;
}

/**
 * Only adopts the card into a new Focus session and spawns no agent, so the card stays in the
 * backlog. The returned session id is what `spawn` and `kill` need later.
 */
async function focusOn(machine: Machine, cardId: string): Promise<string> {
  const project = await machine.ctx.registry.get(slug);
  const store = await machine.ctx.getFocusStore();
  const { id } = await store.createFrom("Research", { workingProjectDir: project?.repoPath ?? "" });
  await machine.app.focus.adoptCard({ sessionId: id, projectSlug: slug, cardId });
  return id;
}

/**
 * Passes no `afresh`, so a card that a colleague has begun is refused with a question. Tests that
 * want to get past it set `afresh: true` or call `allowSecondAgent` first.
 */
const start = (machine: Machine, cardId: string) => machine.app.session.start({ slug, cardId });

/** What Ann may have done on a card. Each function returns the card's id. */
const situations: [string, () => Promise<string>][] = [
  [
    "an agent at work",
    async () => {
      const cardId = await addCard();
      await start(a, cardId);
      return cardId;
    },
  ],
  [
    "an agent of Focus at work",
    async () => {
      const cardId = await addCard();
      const sessionId = await focusOn(a, cardId);
      await a.app.focus.spawn({ sessionId, mode: "fresh" });
      // The row may change only after `spawn` has returned, so the situation isn't ready before
      // the poll succeeds.
      await expect.poll(() => rowOf(cardId)?.column_id).toBe("in-progress");
      return cardId;
    },
  ],
  [
    "finished work, in Review",
    async () => {
      const cardId = await addCard();
      await start(a, cardId);
      await a.app.session.stop({ slug, taskId: cardId });
      await a.app.board.moveCard({ slug, cardId, toColumnId: "review" });
      return cardId;
    },
  ],
  [
    "an agent that is gone, since the computer is off",
    async () => {
      const cardId = await addCard();
      await start(a, cardId);
      // Ends the terminals without `session.stop`, because a computer that goes off doesn't stop
      // its sessions in an orderly way either.
      await a.ctx.terminalManager.killAll();
      return cardId;
    },
  ],
];

// With null the cloud's normal answer stays and the card carries "Ann". With a 404 the name has to
// come from git, so the same checks expect "Ann of git".
describe.each([
  ["by the name that the team cloud tells", "Ann", null],
  ["by git's name, where the cloud tells none", "Ann of git", { status: 404 }],
])("a colleague's card is known %s", (_, owner, whoami) => {
  // `void` keeps the hook from returning the result of `replace`, since Vitest would call a
  // returned function as cleanup. The outer hook has run by now, so `cloud` belongs to this test.
  beforeEach(() => void (whoami && cloud.replace("GET /api/whoami", whoami)));

  it.each(situations)("with %s, and every action on another machine respects that", async (_, open) => {
    a.use();
    const cardId = await open();
    // Notes which agents live before the other machine acts. The last check of the test compares
    // against this list, which may be empty if the situation left no agent running.
    const living = a.ctx.terminalManager.list().filter((id) => a.ctx.terminalManager.isAlive(id));
    // The copy is needed because the row changes in place. Without it, `before.column_id` would
    // follow the card into the trash, and the comparison at the end would prove nothing.
    const before = { ...rowOf(cardId) };
    expect(before.primary_assignee_name).toBe(owner);
    b.use();
    const cardRef = { slug, cardId };
    const works = `${owner} works on this card on another machine`;
    // The owner is expected twice: in the text for the user, and as data two causes deep next to
    // the type `BEGUN_ELSEWHERE`.
    const refusal = {
      message: `${owner} has begun this card on another machine. Start an agent here as well?`,
      cause: { cause: { type: "BEGUN_ELSEWHERE", owner } },
    };
    await expect(start(b, cardId)).rejects.toMatchObject(refusal);
    await expect(b.app.session.resume({ slug, taskId: cardId })).rejects.toMatchObject(refusal);
    const worked = `nothing to merge here. ${owner} has worked on it elsewhere`;
    await expect(b.app.session.approve({ slug, taskId: cardId })).rejects.toThrow(worked);
    await expect(b.app.session.finish({ slug, taskId: cardId })).rejects.toThrow(worked);
    await expect(b.app.board.deleteCard(cardRef)).rejects.toThrow(works);
    const move = { sourceSlug: slug, destSlug: "blog", cardIds: [cardId] };
    // Moving several cards doesn't reject as a whole. The refused card comes back under `skipped`
    // with its reason, so the result has to be checked instead of an error.
    expect(await b.app.board.moveCards(move)).toMatchObject({
      skipped: [{ reason: expect.stringContaining(works) }],
    });
    expect(await b.app.session.startAll({ slug })).toMatchObject({ started: [] });
    await expect(focusOn(b, cardId)).rejects.toThrow("Only Backlog cards can be adopted");
    await recordAgentCard(slug, "lead", cardId);
    const asAgent = { ...cardRef, session: "lead" };
    await expect(b.app.board.agentStartCard(asAgent)).rejects.toThrow("is not in Backlog");
    // Two messages are possible because the situations leave the card in different columns. A card
    // that is already in Review can only be refused for the lack of work on this machine.
    await expect(b.app.board.agentCompleteCard(asAgent)).rejects.toThrow(
      /not in Review|no work of this card/,
    );
    await b.app.board.trashCard(cardRef);
    // Set the card's total time, which the real cloud adds up itself.
    Object.assign(rowOf(cardId) ?? {}, { total_time_ms: 5_000 });
    // Emptying the trash must report the card under `elsewhere` and keep it, or the move in the
    // next step would have no card to bring back.
    expect(await b.app.board.emptyTrash({ slug })).toMatchObject({ elsewhere: [{ owner }] });
    // Puts the card back where it was, so that the comparison below shows whether the tick changes
    // anything. `String` is there for the type, since the copied row could be undefined.
    await b.app.board.moveCard({ ...cardRef, toColumnId: String(before.column_id) });
    await b.tick();
    const { column_id, primary_assignee_name } = rowOf(cardId) ?? {};
    expect([column_id, primary_assignee_name]).toEqual([before.column_id, owner]);
    expect(b.ctx.terminalManager.list()).toEqual([]);
    // Lists the agents that lived before and are dead now. Nothing that the colleague tried may
    // have ended one of them.
    expect(living.filter((id) => !a.ctx.terminalManager.isAlive(id))).toEqual([]);
  });
});

it.each([
  ["that the team cloud tells", "Ann", null],
  ["of git", "Ann of git", { status: 404 }],
])(
  "a user whose card a colleague has continued is told everywhere, with the name %s",
  async (_, owner, whoami) => {
    if (whoami) cloud.replace("GET /api/whoami", whoami);
    // Here `b` works on the card first and stops, so it has a session of its own when `a` goes on
    // with it. That differs from the tests above, where `b` had never worked on the card.
    b.use();
    const cardId = await addCard();
    await start(b, cardId);
    await b.app.session.stop({ slug, taskId: cardId });
    a.use();
    await a.app.session.start({ slug, cardId, afresh: true });
    await a.app.session.stop({ slug, taskId: cardId });
    await a.app.board.moveCard({ slug, cardId, toColumnId: "review" });
    b.use();
    const cardRef = { slug, cardId };
    const question = `${owner} has begun this card on another machine. Start an agent here as well?`;
    await expect(start(b, cardId)).rejects.toThrow(question);
    await expect(b.app.session.resume({ slug, taskId: cardId })).rejects.toThrow(question);
    // The page calls this to find out whether to ask the user before it completes the card.
    const whose = () => b.app.session.whoseWork({ slug, taskId: cardId });
    expect(await whose()).toMatchObject({ kind: "taken over", owner });
    await recordAgentCard(slug, "lead", cardId);
    await expect(b.app.board.agentCompleteCard({ ...cardRef, session: "lead" })).rejects.toThrow(
      `${owner} has gone on with this card on another machine. Leave it to them.`,
    );
    const works = `${owner} works on this card on another machine`;
    await expect(b.app.board.deleteCard(cardRef)).rejects.toThrow(works);
    const move = { sourceSlug: slug, destSlug: "blog", cardIds: [cardId] };
    expect(await b.app.board.moveCards(move)).toMatchObject({
      skipped: [{ reason: expect.stringContaining(works) }],
    });
    // The old session on `b` must not win the card back: column and name have to stay as `a` left
    // them.
    await b.tick();
    expect(rowOf(cardId)).toMatchObject({ column_id: "review", primary_assignee_name: owner });
    // Delete the session, because a failed start leaves only a folder.
    await (await b.ctx.getSessionManager(slug)).remove(cardId);
    expect(await whose()).toMatchObject({ kind: "taken over", owner });
  },
);

it("a user who takes a card over in Teamwork is asked once, and nobody takes it from them", async () => {
  for (const [machine, person] of [
    [a, { id: 1, name: "Ann Lee" }],
    [b, { id: 2, name: "Bob Ray" }],
  ] as const) {
    machine.use();
    await machine.ctx.registry.updateMeta(slug, { teamworkProjectId: 5 });
    // Replaces the Teamwork lookup on each machine, so that the two have different people. These
    // full names differ from the short ones that the team cloud tells, which shows where a name on
    // a card came from.
    machine.ctx.teamwork.me = async () => person;
  }
  a.use();
  // `resting` is merely adopted by a Focus session, while `running` gets an agent. Both must ask
  // for the takeover in the same way.
  const [resting, running] = [await addCard(), await addCard()];
  await focusOn(a, resting);
  await start(a, running);
  b.use();
  for (const cardId of [resting, running]) {
    await expect(start(b, cardId)).rejects.toThrow("Primary is Ann Lee. Take over before starting.");
    await b.app.board.setPrimaryAssignee({ slug, cardId, userId: 2, name: "Bob Ray" });
    // This start passes without `afresh` or `allowSecondAgent`. Having taken the card over in
    // Teamwork is answer enough, and a second question would fail the test.
    await start(b, cardId);
  }
  a.use();
  // The Focus session on `a` still holds `resting`, so this tick is the moment at which it could
  // wrongly claim the card again.
  await a.tick();
  expect(rowOf(resting)).toMatchObject({ column_id: "in-progress", primary_assignee_name: "Bob Ray" });
  b.use();
  await b.app.board.setPrimaryAssignee({ slug, cardId: running, userId: null, name: null });
  await b.tick();
  // Once the Teamwork assignee is cleared, the running agent's card gets the cloud's name "Bob"
  // and not "Bob Ray".
  await expect.poll(() => rowOf(running)?.primary_assignee_name).toBe("Bob");
});

describe("an agent's card that is assigned in Teamwork", () => {
  const me = { id: 1, name: "Ann Lee" };
  let cardId: string;
  beforeEach(async () => {
    // Tells the machines apart by their token: the cloud's own token is Ann, any other is Bob. The
    // subject is what identifies the person here, as the name on the card comes from Teamwork.
    cloud.handle("GET /api/whoami", ({ token }) => {
      const name = token === cloud.token ? "Ann" : "Bob";
      return { json: { name, quellanSub: `subject of ${name}` } };
    });
    // The colleague is recognised by `sub`, even if the team cloud reports it late.
    cloud.replace("GET /api/whoami", { status: 503, times: 1 });
    a.use();
    await a.ctx.registry.updateMeta(slug, { teamworkProjectId: 5 });
    a.ctx.teamwork.me = async () => me;
    cardId = await addCard();
    await start(a, cardId);
    // The first `whoami` request fails with 503, so the subject arrives later than the name. The
    // tests may only begin once it is there.
    await expect.poll(() => rowOf(cardId)?.primary_assignee_sub).toBe("subject of Ann");
    expect(rowOf(cardId)).toMatchObject({ primary_assignee_name: me.name });
    b.use();
  });

  const takeOver = async () => {
    await b.ctx.registry.updateMeta(slug, { teamworkProjectId: 5 });
    b.ctx.teamwork.me = async () => ({ id: 2, name: "Bob Ray" });
    await expect(start(b, cardId)).rejects.toThrow("Primary is Ann Lee. Take over before starting.");
    await b.app.board.setPrimaryAssignee({ slug, cardId, userId: 2, name: "Bob Ray" });
  };
  // Records the consent in advance, under the name that the card shows. The start that follows
  // then goes through without the question.
  const answer = () => b.app.session.allowSecondAgent({ taskId: cardId, owner: me.name });

  // The two rows reach the same end by different ways. In the second one, the expected name is the
  // phrase "Somebody else", although the cloud knows that token as Bob.
  it.each([
    ["takes it over there", "Bob Ray", takeOver],
    ["has no Teamwork, and starts it as well", "Somebody else", answer],
  ])("stays with a colleague who %s, and its user is told", async (_, owner, agree) => {
    await agree();
    await start(b, cardId);
    a.use();
    await a.tick();
    expect(await a.app.session.endedAgents({ slug })).toMatchObject([{ cardId, startedBy: owner }]);
    // The page calls this to find out whether to ask the user before it completes the card.
    const whose = await a.app.session.whoseWork({ slug, taskId: cardId });
    expect(whose).toMatchObject({ kind: "taken over", owner });
    // The end of the first user's agent must not move the card out of "in-progress", because the
    // colleague's agent is still at work on it.
    await a.ctx.terminalManager.killAll();
    await a.tick();
    expect(rowOf(cardId)).toMatchObject({ column_id: "in-progress" });
    await expect(a.app.session.resume({ slug, taskId: cardId })).rejects.toThrow(
      owner === "Bob Ray" ? "Primary is Bob Ray." : "Somebody else has begun this card on another machine.",
    );
  });

  it("stays with its user if a colleague's start fails", async () => {
    // Without this consent the start would already fail at the question, and never get as far as
    // the missing branch.
    await answer();
    await b.app.board.updateCard({ slug, cardId, updates: { baseRef: "gone" } });
    // The cloud only reports afterwards who wanted to start the card.
    cloud.replace("GET /api/whoami", { status: 503, times: 2 });
    await expect(start(b, cardId)).rejects.toThrow("there is no branch");
    // The checks below expect that nothing has changed, which a poll would confirm at once. The
    // pause gives late reports time to arrive first.
    await wait(600);
    a.use();
    await a.tick();
    expect(await a.app.session.endedAgents({ slug })).toEqual([]);
    expect(await a.app.session.whoseWork({ slug, taskId: cardId })).toEqual({ kind: "here" });
  });
});

describe("a card that a Focus agent works on", () => {
  let cardId: string;
  let sessionId: string;
  beforeEach(async () => {
    a.use();
    // The cloud can't say at first who the user is, so the name reaches the card late. The polls
    // at the end of this hook wait for both column and name.
    cloud.replace("GET /api/whoami", { status: 503, times: 2 });
    cardId = await addCard();
    sessionId = await focusOn(a, cardId);
    await a.app.focus.spawn({ sessionId, mode: "fresh" });
    await expect.poll(() => rowOf(cardId)?.column_id).toBe("in-progress");
    await expect.poll(() => rowOf(cardId)?.primary_assignee_name).toBe("Ann");
  });

  it("gets its name again if somebody has cleared it, and returns to the backlog in the end", async () => {
    // Clears the name directly in the cloud's row, past both apps, so the machine can only find
    // out by its tick.
    Object.assign(rowOf(cardId) ?? {}, { primary_assignee_name: null });
    await a.tick();
    await expect.poll(() => rowOf(cardId)?.primary_assignee_name).toBe("Ann");
    await a.app.focus.kill({ sessionId });
    expect(rowOf(cardId)?.column_id).toBe("backlog");
  });

  it("stays with a colleague who has started it too, and its user is told", async () => {
    b.use();
    await b.app.session.allowSecondAgent({ taskId: cardId, owner: "Ann" });
    await start(b, cardId);
    a.use();
    await a.tick();
    await expect
      .poll(() => a.app.session.endedAgents({ slug }))
      .toMatchObject([{ cardId, startedBy: "Bob", workspacePath: join(a.sandbox.home, "Shop") }]);
    // In the test above, ending the Focus agent returned the card to the backlog. Here it must
    // not, since the card belongs to Bob by now.
    await a.app.focus.kill({ sessionId });
    expect(rowOf(cardId)).toMatchObject({ column_id: "in-progress", primary_assignee_name: "Bob" });
  });
});

it("a card in an idle Focus session is free, and belongs to the colleague who starts it", async () => {
  a.use();
  const cardId = await addCard();
  const sessionId = await focusOn(a, cardId);
  // Adoption already writes Ann's name, yet the card stays in the backlog. That is why `b` may
  // start it below without being asked.
  expect(rowOf(cardId)).toMatchObject({ column_id: "backlog", primary_assignee_name: "Ann" });
  b.use();
  await start(b, cardId);
  expect(rowOf(cardId)).toMatchObject({ column_id: "in-progress", primary_assignee_name: "Bob" });
  a.use();
  // Both the sweep of the Focus manager and the tick look at a session that still holds the card,
  // and neither may take it from Bob.
  await (await a.ctx.getFocusManager()).sweepTrackedCards();
  await a.tick();
  expect(rowOf(cardId)).toMatchObject({ column_id: "in-progress", primary_assignee_name: "Bob" });
  await expect(a.app.focus.spawn({ sessionId, mode: "fresh" })).rejects.toThrow("Bob has begun this card");
});

it("a user whose card a colleague has finished is told, and is asked before it is merged a second time", async () => {
  a.use();
  const cardId = await addCard();
  await start(a, cardId);
  b.use();
  await b.app.session.allowSecondAgent({ taskId: cardId, owner: "Ann" });
  await start(b, cardId);
  a.use();
  await a.tick();
  expect(await a.app.session.endedAgents({ slug })).toMatchObject([{ startedBy: "Bob", isDone: false }]);
  b.use();
  // The merge by `b` is what turns `isDone` from false to true in the list that `a` sees after its
  // next tick.
  expect(await b.app.session.approve({ slug, taskId: cardId })).toMatchObject({ ok: true });
  expect(await b.app.session.whoseWork({ slug, taskId: cardId })).toEqual({ kind: "here" });
  a.use();
  await a.tick();
  expect(await a.app.session.endedAgents({ slug })).toMatchObject([
    { cardId, startedBy: "Bob", isDone: true },
  ]);
  // The page calls this to find out whether to ask the user before it completes the card.
  expect(await a.app.session.whoseWork({ slug, taskId: cardId })).toMatchObject({
    ...{ kind: "taken over", owner: "Bob" },
  });
});

it("a user who starts a second agent on purpose takes the card over, and both users are told", async () => {
  a.use();
  const cardId = await addCard();
  await start(a, cardId);
  b.use();
  await b.app.session.allowSecondAgent({ taskId: cardId, owner: "Ann" });
  await start(b, cardId);
  expect(rowOf(cardId)?.primary_assignee_name).toBe("Bob");
  a.use();
  await a.tick();
  expect(await a.app.session.endedAgents({ slug })).toMatchObject([{ cardId, startedBy: "Bob" }]);
  // Being listed among the ended agents doesn't mean that the process is gone. The first agent
  // keeps running, and its user decides what becomes of it.
  expect(a.ctx.terminalManager.isAlive(cardId)).toBe(true);
  expect(await a.app.session.whoseWork({ slug, taskId: cardId })).toMatchObject({
    ...{ kind: "taken over", owner: "Bob" },
  });
  await expect(a.app.board.deleteCard({ slug, cardId })).rejects.toThrow("Bob works on this card");
  await recordAgentCard(slug, "lead", cardId);
  await expect(a.app.board.agentCompleteCard({ slug, cardId, session: "lead" })).rejects.toThrow(
    "Bob has gone on with this card on another machine. Leave it to them.",
  );
  await a.app.session.dismissEndedAgent({ slug, taskId: cardId });
  // The card is still taken over, so without a lasting dismissal this tick would put the notice
  // back on the list.
  await a.tick();
  expect(await a.app.session.endedAgents({ slug })).toEqual([]);
});

it("a card keeps the name that the team knows if its agent continues while the cloud is switched off", async () => {
  a.use();
  const cardId = await addCard();
  await start(a, cardId);
  await a.app.session.stop({ slug, taskId: cardId });
  await a.tick();
  await setConfig(a.ctx, { key: "cloud", value: { ...a.ctx.config.cloud, enabled: false } });
  // Reads the card through the app and not with `rowOf`, because with the cloud switched off the
  // question is what this machine itself shows.
  const cardHere = () => a.app.board.getCard({ slug, cardId });
  await expect.poll(cardHere).toMatchObject({ primaryAssigneeName: "Ann" });
  await a.app.session.resume({ slug, taskId: cardId });
  expect(await cardHere()).toMatchObject({ primaryAssigneeName: "Ann", columnId: "in-progress" });
});

it("a name that somebody has cleared is written again, and a failed start gives the card back", async () => {
  a.use();
  const cardId = await addCard();
  await start(a, cardId);
  // Clears the name through the app while the agent runs. The next tick has to write it again, as
  // an agent at work needs a visible owner.
  await a.app.board.setPrimaryAssignee({ slug, cardId, userId: null, name: null });
  expect(rowOf(cardId)?.primary_assignee_name).toBeFalsy();
  await a.tick();
  await expect.poll(() => rowOf(cardId)?.primary_assignee_name).toBe("Ann");

  const other = await addCard();
  // A base branch that doesn't exist makes the start fail. The card must then be back in the
  // backlog without a name, or it would look taken though nobody works on it.
  await a.app.board.updateCard({ slug, cardId: other, updates: { baseRef: "gone" } });
  await expect(start(a, other)).rejects.toThrow("there is no branch");
  expect(rowOf(other)).toMatchObject({ column_id: "backlog" });
  expect(rowOf(other)?.primary_assignee_name).toBeFalsy();
});

it("an interrupted start leaves the card to a colleague who has started it since", async () => {
  a.use();
  const cardId = await addCard();
  // The closing flag and the failing `spawn` together imitate a server that ends in the middle of
  // a start. The start then stays open for the next boot to deal with.
  a.ctx.isClosing = true;
  const spawn = vi.spyOn(a.ctx.terminalManager, "spawn").mockRejectedValue(new Error("The server ends."));
  await expect(start(a, cardId)).rejects.toThrow("The server ends.");
  spawn.mockRestore();
  b.use();
  await start(b, cardId);
  a.use();
  a.restart();
  await restartInterruptedStarts(a.ctx);
  expect(rowOf(cardId)).toMatchObject({ column_id: "in-progress", primary_assignee_name: "Bob" });
  // The interrupted start must also be struck off. If it stayed open, a later boot could try it
  // again on Bob's card.
  expect(await openStarts()).toEqual([]);
});

// The last value of a row is the reason that the paused session must show, and null means that the
// agent goes on. The actions are functions because `b` is only assigned in the hook, after this
// table has been built.
it.each<[string, (cardId: string) => Promise<unknown>, string | null]>([
  ["nobody has touched", async () => undefined, null],
  [
    "somebody has moved back",
    (cardId) => b.app.board.moveCard({ slug, cardId, toColumnId: "backlog" }),
    "put back into the backlog",
  ],
  [
    "somebody has finished",
    (cardId) => b.app.board.moveCard({ slug, cardId, toColumnId: "review" }),
    "put into Review",
  ],
  ["somebody has thrown away", (cardId) => b.app.board.trashCard({ slug, cardId }), "put into the trash"],
  [
    "somebody has taken over",
    async (cardId) => {
      await b.app.session.start({ slug, cardId, afresh: true });
    },
    "Bob has begun this card",
  ],
])("a restarted computer decides by itself whether to continue a card that %s", async (_, act, reason) => {
  a.use();
  const cardId = await addCard();
  await start(a, cardId);
  // Set before the terminals end, as in a real shutdown, where the server is already closing when
  // its agents die.
  a.ctx.isClosing = true;
  await a.ctx.terminalManager.killAll();
  b.use();
  await act(cardId);
  a.use();
  a.restart();
  await reattachTmuxSessions(a.ctx);
  await resumeInterruptedSessions(a.ctx);
  const record = await (await a.ctx.getSessionManager(slug)).get(cardId);
  // For a card that was moved to Review, the reason is "put into Review": no live terminal, state
  // "paused", and that text in the latest activity. For an untouched card it is null, so the agent
  // must live and be "running".
  expect(a.ctx.terminalManager.isAlive(cardId)).toBe(reason === null);
  expect(record?.state).toBe(reason === null ? "running" : "paused");
  if (reason) expect(record?.latestActivity?.text).toContain(reason);
});
