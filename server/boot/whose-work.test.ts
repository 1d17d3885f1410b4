import { beforeEach, describe, expect, it } from "vitest";
import type { TeamCloud } from "../../test/bench/index.js";
import { createCard } from "../agents/cards/create-card.js";
import { reattachTmuxSessions, resumeInterruptedSessions } from "./recovery.js";
import { type Machine, openTwoMachines } from "./two-machines.fixture.js";

const slug = "shop";
let cloud: TeamCloud;
let a: Machine;
let b: Machine;

beforeEach(async () => {
  ({ cloud, a, b } = await openTwoMachines());
});

const rowOf = (cardId: string) => cloud.projects.get(slug)?.cards.find(({ id }) => id === cardId);

async function addCard(prompt = "until: never"): Promise<string> {
  return (await createCard(a.ctx, { slug, origin: "form", card: { title: "Tax", prompt, autoReview: true } }))
    .id;
}

async function focusOn(machine: Machine, cardId: string): Promise<string> {
  const project = await machine.ctx.registry.get(slug);
  const store = await machine.ctx.getFocusStore();
  const { id } = await store.createFrom("Research", { workingProjectDir: project?.repoPath ?? "" });
  await machine.app.focus.adoptCard({ sessionId: id, projectSlug: slug, cardId });
  return id;
}

const start = (machine: Machine, cardId: string) => machine.app.session.start({ slug, cardId });

/** What Ann has of a card, whose id it gives. */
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
      await a.ctx.terminalManager.killAll();
      return cardId;
    },
  ],
];

describe.each([
  ["by the name that the team cloud tells", "Ann", null],
  ["by git's name, where the cloud tells none", "Ann of git", { status: 404 }],
])("a colleague's card is known %s", (_, owner, whoami) => {
  beforeEach(() => void (whoami && cloud.replace("GET /api/whoami", whoami)));

  it.each(situations)("with %s, and no door here passes it by", async (_, open) => {
    a.use();
    const cardId = await open();
    const living = a.ctx.terminalManager.list().filter((id) => a.ctx.terminalManager.isAlive(id));
    const before = { ...rowOf(cardId) };
    expect(before.primary_assignee_name).toBe(owner);
    b.use();
    const place = { slug, cardId };
    const works = `${owner} works on this card on another machine`;
    const begun = {
      message: `${owner} has begun this card on another machine. Start an agent here as well?`,
      cause: { cause: { type: "BEGUN_ELSEWHERE", owner } },
    };
    await expect(start(b, cardId)).rejects.toMatchObject(begun);
    await expect(b.app.session.resume({ slug, taskId: cardId })).rejects.toMatchObject(begun);
    await expect(b.app.session.approve({ slug, taskId: cardId })).rejects.toThrow("has no work of this card");
    await expect(b.app.session.finish({ slug, taskId: cardId })).rejects.toThrow("has no work of this card");
    await expect(b.app.board.deleteCard(place)).rejects.toThrow(works);
    const move = { sourceSlug: slug, destSlug: "blog", cardIds: [cardId] };
    expect(await b.app.board.moveCards(move)).toMatchObject({
      skipped: [{ reason: expect.stringContaining(works) }],
    });
    expect(await b.app.session.startAll({ slug })).toMatchObject({ started: [] });
    await b.tick();
    const { column_id, primary_assignee_name } = rowOf(cardId) ?? {};
    expect([column_id, primary_assignee_name]).toEqual([before.column_id, owner]);
    expect(b.ctx.terminalManager.list()).toEqual([]);
    expect(living.filter((id) => !a.ctx.terminalManager.isAlive(id))).toEqual([]);
  });
});

it("a card that only rests in somebody's Focus is free, and stays with who starts it", async () => {
  a.use();
  const cardId = await addCard();
  const sessionId = await focusOn(a, cardId);
  expect(rowOf(cardId)).toMatchObject({ column_id: "backlog", primary_assignee_name: "Ann" });
  b.use();
  await start(b, cardId);
  expect(rowOf(cardId)).toMatchObject({ column_id: "in-progress", primary_assignee_name: "Bob" });
  a.use();
  await (await a.ctx.getFocusManager()).sweepTrackedCards();
  await a.tick();
  expect(rowOf(cardId)).toMatchObject({ column_id: "in-progress", primary_assignee_name: "Bob" });
  await expect(a.app.focus.spawn({ sessionId, mode: "fresh" })).rejects.toThrow("Bob has begun this card");
});

it("who starts a second agent on purpose takes the card, and both know", async () => {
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
  expect(a.ctx.terminalManager.isAlive(cardId)).toBe(true);
  expect(await a.app.session.whoseWork({ slug, taskId: cardId })).toMatchObject({
    ...{ kind: "taken over", owner: "Bob" },
  });
  await expect(a.app.board.deleteCard({ slug, cardId })).rejects.toThrow("Bob works on this card");
  await a.app.session.dismissEndedAgent({ slug, taskId: cardId });
  await a.tick();
  expect(await a.app.session.endedAgents({ slug })).toEqual([]);
});

it("a name that somebody has cleared is written again, and a start that fails gives the card back", async () => {
  a.use();
  const cardId = await addCard();
  await start(a, cardId);
  await a.app.board.setPrimaryAssignee({ slug, cardId, userId: null, name: null });
  expect(rowOf(cardId)?.primary_assignee_name).toBeFalsy();
  await a.tick();
  await expect.poll(() => rowOf(cardId)?.primary_assignee_name).toBe("Ann");

  const other = await addCard();
  await a.app.board.updateCard({ slug, cardId: other, updates: { baseRef: "gone" } });
  await expect(start(a, other)).rejects.toThrow("there is no branch");
  expect(rowOf(other)).toMatchObject({ column_id: "backlog" });
  expect(rowOf(other)?.primary_assignee_name).toBeFalsy();
});

it.each<[string, (cardId: string) => Promise<unknown>, string | null]>([
  ["nobody has touched", async () => undefined, null],
  [
    "somebody has put back",
    (cardId) => b.app.board.moveCard({ slug, cardId, toColumnId: "backlog" }),
    "put back into the backlog",
  ],
  [
    "somebody has finished",
    (cardId) => b.app.board.moveCard({ slug, cardId, toColumnId: "review" }),
    "put into Review",
  ],
  [
    "somebody has taken over",
    async (cardId) => {
      await b.app.session.start({ slug, cardId, afresh: true });
    },
    "Bob has begun this card",
  ],
])(
  "a computer that comes back goes on by itself with a card that %s only if nobody else has",
  async (_, act, reason) => {
    a.use();
    const cardId = await addCard();
    await start(a, cardId);
    a.ctx.isClosing = true;
    await a.ctx.terminalManager.killAll();
    b.use();
    await act(cardId);
    a.use();
    a.restart();
    await reattachTmuxSessions(a.ctx);
    await resumeInterruptedSessions(a.ctx);
    const record = await (await a.ctx.getSessionManager(slug)).get(cardId);
    expect(a.ctx.terminalManager.isAlive(cardId)).toBe(reason === null);
    expect(record?.state).toBe(reason === null ? "running" : "paused");
    if (reason) expect(record?.latestActivity?.text).toContain(reason);
  },
);
