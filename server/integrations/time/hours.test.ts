/*
 * Checks, from the page's procedures down to the test services, that a card's hours reach the
 * right tracker exactly once or else show up in a notice. The first group tests the choice of the
 * tracker without a server. Later tests open a shop project with chosen trackers, add a card with
 * 10 minutes of work, get it to Done or press a form, and compare entries and notices. The
 * services, server and board are shared variables, so each of these tests has to call open()
 * before it uses a card.
 */
import { writeFileSync } from "node:fs";
import { beforeEach, describe, expect, it } from "vitest";
import type { TimeDestination } from "../../../common/time/trackers.js";
import {
  type ClockifyService,
  type MarrowbyService,
  TEAMWORK_PROJECT,
  type TeamworkService,
} from "../../../test/bench/index.js";
import { forgetSessions } from "../../boot/maintenance/sessions/forget-sessions.js";
import { runMaintenanceTick } from "../../boot/maintenance/tick.js";
import type { BoardStore } from "../../store/board/board-store.js";
import { getCardTimesPath } from "../../store/paths.js";
import { openShop, openTrackers, type ShopServer, type Trackers } from "./shop.fixture.js";
import { chooseTimeDestination, globalTimeDestination } from "./time-settings.js";

const MINUTE = 60_000;
const slug = "shop";

describe("the tracker that gets a card's hours", () => {
  const all: TimeDestination[] = ["teamwork", "clockify", "marrowby"];
  const board = { marrowbyLinked: false, teamworkTimeLogging: false };
  // Each of these differs from the plain board in one fact, so a row shows the effect of that fact
  // alone.
  const [linked, teamwork] = [
    { ...board, marrowbyLinked: true },
    { ...board, teamworkTimeLogging: true },
  ];
  // The columns are the connected trackers, the user's choice, the board's facts and the expected
  // tracker. A linked Marrowby board wins over the choice of Clockify, but a Teamwork board gives
  // way to it. Null means that no tracker can be told: choosing Teamwork doesn't help a board that
  // doesn't log there.
  it.each<[string, TimeDestination[], TimeDestination | undefined, typeof board, TimeDestination | null]>([
    ["of a Marrowby board", all, "clockify", linked, "marrowby"],
    ["of a Marrowby board, without Marrowby", ["teamwork", "clockify"], "clockify", linked, "clockify"],
    ["of a Teamwork board", all, "marrowby", teamwork, "teamwork"],
    ["of a Teamwork board, with Clockify chosen", all, "clockify", teamwork, "clockify"],
    ["of a Teamwork board, with Clockify alone", ["clockify"], undefined, teamwork, "clockify"],
    ["of a Teamwork board, with Marrowby alone", ["marrowby"], undefined, teamwork, "marrowby"],
    ["of another board, with Clockify alone", ["clockify"], undefined, board, "clockify"],
    ["of another board, with Clockify chosen", all, "clockify", board, "clockify"],
    ["of another board, with Teamwork chosen", all, "teamwork", board, null],
    ["of another board, with none chosen", all, undefined, board, null],
  ])("%s", (_, available, timeDestination, facts, expected) => {
    // The choice takes two steps: first the tracker for all boards, from the setting and the
    // connected ones, then the one for this board.
    const { destination: globalDestination } = globalTimeDestination({ timeDestination }, available);
    const known = { available, globalDestination, ...facts };
    expect(chooseTimeDestination(known, { hasTicket: false })).toBe(expected);
  });

  it.each<[TimeDestination[], string]>([
    [[], "No time tracker is set up. Add Teamwork, Clockify or Marrowby in Settings"],
    [["teamwork", "clockify"], "Both Teamwork and Clockify are set up."],
    [all, "Teamwork, Clockify and Marrowby are all set up."],
  ])("is asked for with %j set up", (available, question) => {
    expect(globalTimeDestination({}, available).note).toContain(question);
  });
});

let trackers: Trackers;
let marrowby: MarrowbyService;
let teamwork: TeamworkService;
let clockify: ClockifyService;
let ctx: ShopServer["ctx"];
let app: ShopServer["app"];
let board: BoardStore;
/**
 * The agent that creates the cards. Each test needs a new one, because the number of cards that an agent may create is
 * limited until the process ends.
 */
let planner = "";
let planners = 0;

// Opens only the services. Each test opens the server itself, because the connected trackers and
// automatic logging differ.
beforeEach(async () => {
  trackers = await openTrackers();
  ({ marrowby, teamwork, clockify } = trackers);
});

async function open(connected: TimeDestination[], { isOn = false } = {}): Promise<void> {
  ({ ctx, app, board } = await openShop(trackers, { connected, isOn }));
  planner = `planner ${++planners}`;
  // The cards of addWorkedCard refer to this ticket, so Marrowby has to know it.
  marrowby.tickets.set("SHOP-7", { key: "SHOP-7", summary: "", status: "Planned" });
}

/** Adds a card whose agent worked 10 minutes in a session of 20. */
async function addWorkedCard(columnId = "review", title = "Homepage"): Promise<string> {
  const cards = [{ title, prompt: "Build it", marrowbyIssueKey: "SHOP-7" }];
  const { created } = await app.board.agentCreateCards({ slug, session: planner, cards });
  const { id = "" } = created[0] ?? {};
  // The card's clock says 10 minutes, while the session below started 20 minutes ago. An expected
  // 10 thus proves that worked time is logged and not the time since the start.
  await board.updateCard(id, { columnId, totalTimeMs: 10 * MINUTE });
  const sessions = await ctx.getSessionManager(slug);
  const record = await sessions.create(id, "/nowhere", 0);
  const startedAt = new Date(Date.now() - 20 * MINUTE).toISOString();
  const timeLogDraft = { description: title, tagIds: [1], updatedAt: startedAt };
  // The existing records are passed along, because a test may add several cards and needs all of
  // their sessions.
  await sessions.writeSessions({
    ...(await sessions.list()),
    [id]: { ...record, state: "review", startedAt, timeLogDraft },
  });
  return id;
}

const toColumn = (cardId: string, toColumnId: string) => app.board.moveCard({ slug, cardId, toColumnId });
/** How a card can get to Done. For the server, "Move to" in Active Sessions is also a drop. */
const ways: Record<string, (cardId: string) => Promise<unknown>> = {
  drop: (cardId) => toColumn(cardId, "done"),
  "the field Column": (cardId) => app.board.updateCard({ slug, cardId, updates: { columnId: "done" } }),
  Complete: (cardId) => app.session.approve({ slug, taskId: cardId }),
  Finish: (cardId) => app.session.finish({ slug, taskId: cardId }),
  "an agent": (cardId) => app.board.agentCompleteCard({ slug, session: planner, cardId }),
  async itself(cardId) {
    // With "inProgressSince" null no time is running, so the card keeps its 10 minutes. The Stop
    // event then completes it, because "autoComplete" is set.
    await board.updateCard(cardId, { columnId: "in-progress", inProgressSince: null, autoComplete: true });
    await app.hooks.ingest({ slug, taskId: cardId, event: "Stop" });
  },
  async Focus(cardId) {
    // The card goes back to the backlog first, so that Focus adopts it from there and then
    // completes it.
    await board.moveCard(cardId, "backlog");
    const { id: sessionId } = await (await ctx.getFocusStore()).createFrom("", {});
    await app.focus.adoptCard({ sessionId, projectSlug: slug, cardId });
    await app.focus.completeTrackedCard({ sessionId });
  },
  async "a colleague"(cardId) {
    // Writes to the board's store directly, past the procedures that the page calls. The
    // maintenance tick has to notice the move.
    await board.moveCard(cardId, "done");
    await runMaintenanceTick(ctx, undefined, { longestMs: 60_000 });
  },
};

async function hours() {
  // Automatic logging may still be running after a move. Without this wait, entries and notices
  // could be counted too early.
  await ctx.timeAutoLog.idle();
  const minutes = {
    marrowby: marrowby.entries.map((entry) => Number(entry.duration_seconds) / 60),
    teamwork: teamwork.entries.map((entry) => Number(entry.minutes)),
    clockify: clockify.entries.length,
  };
  const notices = await app.marrowby.ticketSyncNotices({ slug });
  return { ...minutes, notices: Object.values(notices).map(({ message }) => message) };
}
const NONE = { marrowby: [], teamwork: [], clockify: 0, notices: [] };
const messageOf = (tracker: string, minutes = 10) =>
  `Time was not logged: ${minutes} min of work. Log time sends it to ${tracker}.`;

describe("worked hours of a card that gets to Done in any way", () => {
  const names = Object.keys(ways);
  // One value for each way, because every way has a card of its own.
  const all = <T>(value: T) => names.map(() => value);
  // Each row lists only what differs from NONE. Clockify has the same result with automatic
  // logging on and off, because its hours are logged by hand. If several trackers are connected,
  // only one may get the hours.
  it.each<[TimeDestination[], boolean, Partial<Awaited<ReturnType<typeof hours>>>]>([
    [["marrowby"], true, { marrowby: all(10) }],
    [["marrowby"], false, { notices: all(messageOf("Marrowby")) }],
    [["clockify"], true, { notices: all(messageOf("Clockify")) }],
    [["clockify"], false, { notices: all(messageOf("Clockify")) }],
    [["teamwork"], true, { teamwork: all(10) }],
    [["teamwork"], false, { notices: all(messageOf("Teamwork")) }],
    [["teamwork", "clockify"], true, { teamwork: all(10) }],
    [["teamwork", "clockify"], false, { notices: all(messageOf("Teamwork")) }],
    [["teamwork", "clockify", "marrowby"], true, { marrowby: all(10) }],
    [["teamwork", "clockify", "marrowby"], false, { notices: all(messageOf("Marrowby")) }],
  ])("with %j connected and automatic logging %j", async (trackers, isOn, result) => {
    await open(trackers, { isOn });
    const cards = new Map<string, string>();
    // All cards exist before the first one moves. Their titles name the way.
    for (const way of names) cards.set(way, await addWorkedCard("review", way));
    const expected = { ...NONE, ...result };
    // The second round takes the same cards out of Done and back. It must add neither an entry nor
    // a notice.
    for (const _ of ["once", "and once more"]) {
      for (const [way, id] of cards) {
        await board.moveCard(id, "review");
        await ways[way]?.(id);
        // The way is part of the compared value, so a failure shows which one didn't reach Done.
        expect([way, (await board.getCard(id))?.columnId]).toEqual([way, "done"]);
      }
      // Compares the whole result, so an entry in a tracker that shouldn't have one fails the test
      // too.
      expect(await hours()).toEqual(expected);
    }
    // A week later, the sessions' records are gone.
    const sessions = await ctx.getSessionManager(slug);
    for (const id of cards.values()) {
      // Without the session's record, only what is kept for the card itself can prevent a second
      // entry.
      await sessions.remove(id);
      await board.moveCard(id, "review");
      await toColumn(id, "done");
      // Hours that the user was told about but hasn't logged are still waiting.
      const isWaiting = result.notices !== undefined;
      expect(await app.time.openTime({ slug, cardId: id })).toMatchObject({ isWaiting });
    }
    expect(await hours()).toEqual(expected);
  });
});

// Clockify stays by hand even though automatic logging is on.
it.each<[TimeDestination, object]>([
  ["teamwork", { auto: true }],
  ["clockify", { auto: false, isByHand: true }],
  ["marrowby", { auto: true }],
])("tells the page whether hours go to %s by themselves", async (destination, expected) => {
  await open([destination], { isOn: true });
  const { withoutTicket } = await app.time.cardDestinations({ slug });
  expect(withoutTicket).toEqual({ destination, ...expected });
});

describe("a card on which nobody has worked", () => {
  it("shows no notice, but time can be logged for it", async () => {
    await open(["clockify"]);
    const { id: cardId } = await board.createCard({
      ...{ title: "Call", prompt: "", columnId: "review", isolation: "worktree", baseRef: "main" },
    });
    await toColumn(cardId, "done");
    expect(await app.time.openTime({ slug, cardId })).toMatchObject({ isWaiting: false, logged: null });
    expect(await hours()).toEqual(NONE);
    // Null says that, as far as this form knows, no time was ever logged for the card.
    await app.time.logToClockify({ ...BY_HAND, cardId, loggedAt: null });
    expect(await app.time.openTime({ slug, cardId })).toMatchObject({ logged: { destination: "clockify" } });
  });
});

/**
 * The tests above can use this constant because their bodies run only after the whole module has
 * been evaluated.
 */
const BY_HAND = { date: "2026-03-05", hours: 0, minutes: 10, description: "Built it", slug };

interface PressedCard {
  slug: string;
  cardId: string;
  loggedAt: string | null;
}

/** Sends what each form has, as the page does. */
const FORMS: Record<TimeDestination, (card: PressedCard) => Promise<unknown>> = {
  clockify: (card) => app.time.logToClockify({ ...BY_HAND, ...card }),
  teamwork: (card) => app.teamwork.logTime({ ...BY_HAND, projectId: TEAMWORK_PROJECT, ...card }),
  marrowby(card) {
    const span = { startedAt: "2026-03-05T09:00:00Z", endedAt: "2026-03-05T09:10:00Z", durationSeconds: 600 };
    const { description } = BY_HAND;
    // Each press has a new id, like a separate window. So it isn't Marrowby's check for repeated
    // ids that refuses the second press, but the card's own record.
    const entry = { issueKey: "SHOP-7", description, tagIds: [1], entryId: `a window ${Math.random()}` };
    return app.marrowby.logTimeEntry({ ...entry, ...span, ...card });
  },
};
const press = (tracker: TimeDestination, cardId: string, loggedAt: string | null = null) =>
  FORMS[tracker]({ slug, cardId, loggedAt });
/**
 * Looks the service up at each call, because beforeEach replaces the variables for every test.
 */
const entriesOf = (tracker: TimeDestination) => ({ marrowby, teamwork, clockify })[tracker].entries;
const ROUTES = {
  marrowby: "POST /api/v1/integration/time-entries",
  teamwork: "POST /projects/api/v3/projects/*/time.json",
  clockify: "POST /workspaces/*/user/*/time-entries",
} as const;

describe("logging a card twice at the same moment", () => {
  it.each(["marrowby", "teamwork", "clockify"] as const)(
    "creates one entry from two windows: %s",
    async (tracker) => {
      await open([tracker]);
      const cardId = await addWorkedCard("done");
      // Both presses start before either is awaited. With allSettled, the refusal of one doesn't
      // hide the result of the other.
      const answers = await Promise.allSettled([press(tracker, cardId), press(tracker, cardId)]);
      // The array has one element, so exactly one press must be refused. It doesn't matter which
      // one.
      expect(answers.filter(({ status }) => status === "rejected")).toMatchObject([
        { reason: { code: "CONFLICT", message: expect.stringMatching(/^Logged already: /) } },
      ]);
      expect(entriesOf(tracker)).toHaveLength(1);
    },
  );

  // Clockify is left out, because the program doesn't log there by itself.
  it.each(["marrowby", "teamwork"] as const)(
    "creates one entry if the program logs it too: %s",
    async (tracker) => {
      await open([tracker], { isOn: true });
      const cardId = await addWorkedCard();
      await toColumn(cardId, "done");
      // Nothing waits for idle() first, so the press may come while the program's own entry is
      // still being made.
      await expect(press(tracker, cardId)).rejects.toThrow(/^Logged already: /);
      expect(entriesOf(tracker)).toHaveLength(1);
    },
  );
});

describe("an entry whose response got lost", () => {
  // In all three cases the service creates the entry, but the caller can't tell: the connection
  // breaks, a 502 arrives, or the answer isn't JSON. For Clockify, a 502 and an unreadable answer
  // both lead to the search for the entry.
  const lost = [
    { drop: true, isDone: true },
    { status: 502, isDone: true },
    { text: "<html>", isDone: true },
  ];
  it.each(
    (["teamwork", "clockify"] as const).flatMap((tracker) => lost.map((reply) => ({ tracker, reply }))),
  )("is found in $tracker after $reply", async ({ tracker, reply }) => {
    await open([tracker]);
    const cardId = await addWorkedCard("done");
    ({ marrowby, teamwork, clockify })[tracker].replace(ROUTES[tracker], reply);
    // This must not throw: the search finds the entry, so the user sees a normal success.
    await press(tracker, cardId);
    expect(entriesOf(tracker)).toHaveLength(1);
    expect(await app.time.openTime({ slug, cardId })).toMatchObject({ logged: { destination: tracker } });
  });

  it.each(["teamwork", "clockify"] as const)(
    "is searched for before %s gets another one, if it couldn't be asked at first",
    async (tracker) => {
      await open([tracker]);
      const cardId = await addWorkedCard("done");
      const service = { teamwork, clockify }[tracker];
      const readRoute = ROUTES[tracker].replace("POST", "GET") as `GET /${string}`;
      // The entry is created, but neither its response nor the list of entries gets through. That
      // leaves the outcome open.
      const comeBack = [
        service.replace(ROUTES[tracker], { drop: true, isDone: true }),
        service.replace(readRoute, { status: 503 }),
      ];
      await expect(press(tracker, cardId)).rejects.toThrow(
        "did not answer, so the entry may be there already",
      );
      const { logged, isWaiting } = await app.time.openTime({ slug, cardId });
      // The card shows an entry that may not exist, so its hours still count as waiting.
      expect([logged?.isUnsure, isWaiting]).toEqual([true, true]);
      for (const back of comeBack) back();
      // Sends the "loggedAt" that the card has now. The refusal therefore comes from finding the
      // lost entry and not from an outdated form.
      await expect(press(tracker, cardId, logged?.at)).rejects.toThrow(/^Logged already: /);
      expect(entriesOf(tracker)).toHaveLength(1);
    },
  );

  it("keeps its id in a new form, because Marrowby accepts each id once", async () => {
    await open(["marrowby"]);
    const cardId = await addWorkedCard("done");
    // Without the session, the entry's id can't come from its record and has to be kept for the
    // card.
    await (await ctx.getSessionManager(slug)).remove(cardId);
    marrowby.replace(ROUTES.marrowby, { drop: true, isDone: true, times: 1 });
    const { entryId } = await app.time.openTime({ slug, cardId });
    const span = { startedAt: "2026-03-05T09:00:00Z", endedAt: "2026-03-05T09:10:00Z", durationSeconds: 600 };
    const entry = { issueKey: "SHOP-7", ...span, description: "Built it", tagIds: [1], slug, cardId };
    // For Marrowby the unclear outcome is a normal answer and not an error. The form can be sent
    // again, because a repeated id creates no second entry.
    expect(await app.marrowby.logTimeEntry({ ...entry, entryId })).toMatchObject({ mayBeLogged: true });
    const again = await app.time.openTime({ slug, cardId });
    // The new form must get the same id as the first try. "replayed" shows that Marrowby
    // recognized it.
    expect(await app.marrowby.logTimeEntry({ ...entry, entryId: again.entryId })).toMatchObject({
      replayed: true,
    });
    expect(marrowby.entries).toHaveLength(1);
  });
});

describe("an entry that Marrowby has although its response got lost", () => {
  async function loseAnswer(): Promise<string> {
    await open(["marrowby"], { isOn: true });
    const cardId = await addWorkedCard();
    marrowby.replace(ROUTES.marrowby, { drop: true, isDone: true, times: 1 });
    await toColumn(cardId, "done");
    // Marrowby has the 10 minutes, but the server got no answer, so there is a notice as well.
    expect(await hours()).toMatchObject({ marrowby: [10], notices: [expect.any(String)] });
    return cardId;
  }

  it("isn't logged twice, even after its card has moved to another project", async () => {
    const cardId = await loseAnswer();
    await ctx.registry.add("", "Shelf");
    const { moved } = await app.board.moveCards({
      sourceSlug: slug,
      destSlug: "shelf",
      cardIds: [cardId],
    });
    const id = moved[0]?.newId ?? "";
    await ctx.timeAutoLog.idle();
    // The card has a new id and another project now, but the form must still offer the entry id of
    // the first try. With a different id, Marrowby would hold two entries at the end.
    const { entryId, startedAt, minutes } = await app.time.openTime({ slug: "shelf", cardId: id });
    const span = { startedAt, endedAt: new Date().toISOString(), durationSeconds: minutes * 60 };
    const entry = { issueKey: "SHOP-7", ...span, description: "Built it", tagIds: [1], entryId };
    await app.marrowby.logTimeEntry({ ...entry, slug: "shelf", cardId: id });
    expect((await hours()).marrowby).toEqual([10]);
  });

  it("doesn't count for later work", async () => {
    const cardId = await loseAnswer();
    await toColumn(cardId, "review");
    // The clock goes from 10 to 20 minutes after the lost entry. The 10 that Marrowby has are
    // subtracted, and the other 10 are left for the user instead of being sent.
    await board.updateCard(cardId, { totalTimeMs: 20 * MINUTE });
    await toColumn(cardId, "done");
    expect(await hours()).toMatchObject({
      marrowby: [10],
      notices: ["Marrowby has 10 min of this card's time. Log the other 10 min with Log time."],
    });
  });
});

describe("hours that the user has dealt with", () => {
  const toldAll = messageOf("Clockify", 20);
  // The columns are what the user does, the minutes that the form proposes afterwards, and the
  // notices after more work. Skipping and dismissing only silence the notice, so the 10 minutes
  // can still be logged.
  it.each<[string, (cardId: string) => Promise<unknown>, number, string[]]>([
    // The entry was made a moment ago, so no minutes have passed since.
    ["logged", (cardId) => app.time.logToClockify({ ...BY_HAND, cardId }), 0, []],
    ["skipped", (cardId) => app.time.giveUp({ slug, cardId }), 10, [toldAll]],
    ["dismissed", (cardId) => app.marrowby.dismissTicketSyncNotice({ slug, cardId }), 10, [toldAll]],
  ])("cause no notice after they were %s, until there is more work", async (_, deal, proposed, later) => {
    await open(["clockify"]);
    const id = await addWorkedCard();
    await toColumn(id, "done");
    expect((await hours()).notices).toEqual([messageOf("Clockify")]);
    await deal(id);
    await toColumn(id, "review");
    await toColumn(id, "done");
    // The maintenance tick looks at cards in Done too, and must not bring the notice back.
    await runMaintenanceTick(ctx, undefined, { longestMs: 60_000 });
    expect((await hours()).notices).toEqual([]);
    expect(await app.time.openTime({ slug, cardId: id })).toMatchObject({ minutes: proposed });

    await toColumn(id, "review");
    // The clock goes from 10 to 17 minutes. After an entry, the 7 new minutes cause no notice.
    // After skipping or dismissing, the notice returns and covers the earlier work too.
    await board.updateCard(id, { totalTimeMs: 17 * MINUTE });
    await toColumn(id, "done");
    expect((await hours()).notices).toEqual(later);
  });

  it("stay logged after the session's record is gone, and on another board", async () => {
    await open(["clockify"]);
    const id = await addWorkedCard("done");
    await app.time.logToClockify({ ...BY_HAND, cardId: id });
    // The entry must be known from the card's own record now, because the session's is gone.
    await (await ctx.getSessionManager(slug)).remove(id);
    const entry = { minutes: 0, logged: { destination: "clockify" } };
    expect(await app.time.openTime({ slug, cardId: id })).toMatchObject(entry);
    await ctx.registry.add("", "Shelf");
    const { moved } = await app.board.moveCards({ sourceSlug: slug, destSlug: "shelf", cardIds: [id] });
    const cardId = moved[0]?.newId ?? "";
    // The card has another id on the new board, so its record has to move along. Otherwise the 10
    // minutes would be open again.
    expect(await app.time.openTime({ slug: "shelf", cardId })).toMatchObject(entry);
  });

  it("don't include what Focus has on its own time sheet", async () => {
    await open(["marrowby"], { isOn: true });
    const cardId = await addWorkedCard("backlog");
    const { id: sessionId } = await (await ctx.getFocusStore()).createFrom("", {});
    await app.focus.adoptCard({ sessionId, projectSlug: slug, cardId });
    // The card has 10 minutes already and has now been in progress for 7 more, which belong to
    // Focus.
    await board.updateCard(cardId, { columnId: "in-progress", inProgressSince: Date.now() - 7 * MINUTE });
    await app.focus.completeTrackedCard({ sessionId });
    // Makes sure that the 7 minutes did reach the card's clock. Otherwise the 10 in the next line
    // would prove nothing.
    expect((await board.getCard(cardId))?.totalTimeMs).toBeGreaterThan(16 * MINUTE);
    expect(await hours()).toEqual({ ...NONE, marrowby: [10] });
  });
});

it("shows a notice about a waiting comment when the time is logged automatically", async () => {
  await open(["marrowby"], { isOn: true });
  const id = await addWorkedCard();
  const sessions = await ctx.getSessionManager(slug);
  await sessions.setTicketCommentDraft(id, { text: "The homepage is there.", updatedAt: "" });
  await toColumn(id, "done");
  expect((await hours()).notices).toEqual(["A comment for SHOP-7 waits. Review it in Log time."]);
  // The time is logged without asking, but the comment is only a draft and must not be posted.
  expect(marrowby.comments).toEqual([]);
  const { commentedAt } = await app.time.openTime({ slug, cardId: id });
  const comment = { issueKey: "SHOP-7", body: "It is there.", slug, cardId: id, commentedAt };
  // Both requests carry the same "commentedAt". Once the first comment is posted, that value is
  // outdated, so the second is turned down with a message and not with an error.
  const [first, second] = [comment, comment].map((one) => app.marrowby.addIssueComment(one));
  expect(await first).toEqual({ ok: true });
  expect(await second).toMatchObject({ message: "A comment was posted in the meantime." });
  expect(marrowby.comments).toHaveLength(1);
  expect((await hours()).notices).toEqual([]);
});

it("says what to do if a ticket or an entry may have been created", async () => {
  await open(["marrowby"], { isOn: true });
  // Without "isDone", unlike in the tests above. The caller sees the same broken connection either
  // way, so the message can only tell the user to look.
  marrowby.replace("POST /api/v1/integration/projects/*/issues", { drop: true });
  const ticket = { projectKey: "SHOP", summary: "Tax" };
  await expect(app.marrowby.createIssue(ticket)).rejects.toThrow("look in Marrowby before you try again");
  const id = await addWorkedCard();
  // This is broken JSON, so the card's times can't be read. The server can't tell whether the
  // hours were logged, and the notice has to say so.
  writeFileSync(getCardTimesPath(slug), "{");
  await toColumn(id, "done");
  expect((await hours()).notices).toEqual([expect.stringContaining("Look in your time tracker first.")]);
});

it("keeps a waiting comment as long as its notice, and the notice no longer than the comment", async () => {
  await open(["marrowby"], { isOn: true });
  const ids = [await addWorkedCard(), await addWorkedCard()];
  const sessions = await ctx.getSessionManager(slug);
  for (const id of ids) {
    await sessions.setTicketCommentDraft(id, { text: "The homepage is there.", updatedAt: "" });
    await toColumn(id, "done");
  }
  expect((await hours()).notices).toHaveLength(2);
  const [kept = "", dismissed = ""] = ids;
  await app.marrowby.dismissTicketSyncNotice({ slug, cardId: dismissed });
  // Eight days and the state "completed" make both records old enough to be forgotten. Only the
  // notice still sets them apart.
  const updatedAt = new Date(Date.now() - 8 * 24 * 60 * MINUTE).toISOString();
  const records = Object.entries(await sessions.list());
  await sessions.writeSessions(
    Object.fromEntries(records.map(([id, record]) => [id, { ...record, state: "completed", updatedAt }])),
  );
  await forgetSessions(ctx, slug, ids, new AbortController().signal);
  // The dismissed card's record is gone, while the other stays because its notice still points to
  // the waiting comment.
  expect(Object.keys(await sessions.list())).toEqual([kept]);
  expect((await hours()).notices).toHaveLength(1);
  // Now the other direction: once the record with the comment is gone, the notice must go too.
  await sessions.remove(kept);
  expect((await hours()).notices).toEqual([]);
});
