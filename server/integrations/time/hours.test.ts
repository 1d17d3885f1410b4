import { beforeEach, describe, expect, it, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import {
  type ClockifyService,
  type MarrowbyService,
  openClockify,
  openMarrowby,
  openPlace,
  openTeamwork,
  TEAMWORK_PROJECT,
  type TeamworkService,
} from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import type { OpenedContext } from "../../boot/create-server-context.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { runMaintenanceTick } from "../../boot/maintenance/tick.js";
import type { BoardStore } from "../../store/board/board-store.js";
import { loadConfig, updateConfig } from "../../store/config.js";
import { chooseTimeDestination, globalTimeDestination, type TimeDestination } from "./time-settings.js";

const MINUTE = 60_000;
const slug = "shop";

describe("the tracker that gets a card's hours", () => {
  const all: TimeDestination[] = ["teamwork", "clockify", "marrowby"];
  const board = { marrowbyLinked: false, teamworkTimeLogging: false };
  const [linked, teamwork] = [
    { ...board, marrowbyLinked: true },
    { ...board, teamworkTimeLogging: true },
  ];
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
    const { destination: globalDestination, note } = globalTimeDestination({ timeDestination }, available);
    const known = { available, globalDestination, note, marrowbyUnknown: null, ...facts };
    expect(chooseTimeDestination(known, { hasTicket: false })).toBe(expected);
  });
});

let marrowby: MarrowbyService;
let teamwork: TeamworkService;
let clockify: ClockifyService;
let ctx: OpenedContext;
let app: ReturnType<typeof createAppCaller>;
let board: BoardStore;

beforeEach(async () => {
  openPlace({ apply: true });
  [marrowby, teamwork, clockify] = await Promise.all([openMarrowby(), openTeamwork(), openClockify()]);
  vi.stubEnv("PLENARA_CLOCKIFY_API_URL", clockify.url);
});

const trackers = () => ({
  marrowby: { marrowbyBaseUrl: marrowby.url, marrowbyApiToken: "ticket-token" },
  teamwork: { teamworkSiteUrl: teamwork.url, teamworkApiKey: "ada-key" },
  clockify: { clockifyApiKey: "clock-key" },
});

async function openShop(connected: TimeDestination[], { isOn = false } = {}): Promise<void> {
  await updateConfig((config) => {
    Object.assign(config, defaultConfig(), { timeAutoLog: { [slug]: isOn } });
    for (const tracker of connected) Object.assign(config, trackers()[tracker]);
  });
  ctx = createServerContext(await loadConfig());
  app = createAppCaller(ctx);
  await ctx.registry.add("", "Shop");
  if (connected.includes("teamwork")) {
    await ctx.registry.updateMeta(slug, { teamworkProjectId: TEAMWORK_PROJECT });
  }
  board = await ctx.getBoardManager(slug);
  marrowby.tickets.set("SHOP-7", { key: "SHOP-7", summary: "", status: "Planned" });
}

/** Its agent worked 10 minutes in a session of 20. */
async function addWorkedCard(columnId = "review"): Promise<string> {
  const place = { columnId, isolation: "worktree", baseRef: "main" } as const;
  const { id } = await board.createCard({ title: "Homepage", prompt: "", ...place });
  await board.updateCard(id, { totalTimeMs: 10 * MINUTE, marrowbyIssueKey: "SHOP-7" });
  const sessions = await ctx.getSessionManager(slug);
  const record = await sessions.create(id, "/nowhere", 0);
  const startedAt = new Date(Date.now() - 20 * MINUTE).toISOString();
  const timeLogDraft = { description: "Built it", tagIds: [1], updatedAt: startedAt };
  await sessions.writeSessions({ [id]: { ...record, state: "paused", startedAt, timeLogDraft } });
  return id;
}

const toColumn = (cardId: string, toColumnId: string) => app.board.moveCard({ slug, cardId, toColumnId });
const ways = {
  drop: (cardId: string) => toColumn(cardId, "done"),
  "the field Column": (cardId: string) =>
    app.board.updateCard({ slug, cardId, updates: { columnId: "done" } }),
  completion: (cardId: string) => app.session.approve({ slug, taskId: cardId }),
  colleague: async (cardId: string) => {
    await board.moveCard(cardId, "done");
    await runMaintenanceTick(ctx, undefined, { longestMs: 60_000 });
  },
} satisfies Record<string, (cardId: string) => Promise<unknown>>;

async function hours() {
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
const told = (tracker: string, minutes = 10) =>
  `Time was not logged: ${minutes} min of work. Log time sends it to ${tracker}.`;

describe("worked hours of a card that comes into Done", () => {
  const rows = Object.keys(ways).flatMap((way) => [
    { way, isOn: true, tracker: "marrowby", expected: { ...NONE, marrowby: [10] } },
    { way, isOn: false, tracker: "clockify", expected: { ...NONE, notices: [told("Clockify")] } },
  ]);
  it.each([
    ...rows,
    { way: "drop", isOn: true, tracker: "teamwork", expected: { ...NONE, teamwork: [10] } },
    { way: "drop", isOn: true, tracker: "clockify", expected: { ...NONE, notices: [told("Clockify")] } },
    { way: "drop", isOn: false, tracker: "marrowby", expected: { ...NONE, notices: [told("Marrowby")] } },
  ])("by $way, with $tracker and automatic logging $isOn", async (row) => {
    await openShop([row.tracker as TimeDestination], row);
    const id = await addWorkedCard();
    const finish = ways[row.way as keyof typeof ways];
    for (const _ of ["once", "and once more"]) {
      await finish(id);
      expect(await hours()).toEqual(row.expected);
      await board.moveCard(id, "review");
    }
  });
});

describe("hours that a person has dealt with", () => {
  const toldAll = told("Clockify", 20);
  const logged = { date: "2026-03-05", hours: 0, minutes: 10, description: "Built it", slug };
  it.each<[string, (cardId: string) => Promise<unknown>, number, string[]]>([
    // Its entry was made a moment ago, which leaves no room for minutes since.
    ["logged", (cardId) => app.time.logToClockify({ ...logged, cardId }), 0, []],
    ["skipped", (cardId) => app.time.giveUp({ slug, cardId }), 10, [toldAll]],
    ["dismissed", (cardId) => app.marrowby.dismissTicketSyncNotice({ slug, cardId }), 10, [toldAll]],
  ])("are asked for no more once they were %s, until more is worked", async (_, deal, proposed, later) => {
    await openShop(["clockify"]);
    const id = await addWorkedCard();
    await toColumn(id, "done");
    expect((await hours()).notices).toEqual([told("Clockify")]);
    await deal(id);
    await toColumn(id, "review");
    await toColumn(id, "done");
    await runMaintenanceTick(ctx, undefined, { longestMs: 60_000 });
    expect((await hours()).notices).toEqual([]);
    expect(await app.time.openTime({ slug, cardId: id })).toMatchObject({ minutes: proposed });

    await toColumn(id, "review");
    await board.updateCard(id, { totalTimeMs: 17 * MINUTE });
    await toColumn(id, "done");
    expect((await hours()).notices).toEqual(later);
  });

  it.each(["teamwork", "clockify"] as const)("are logged once to %s from two windows", async (tracker) => {
    await openShop([tracker]);
    const cardId = await addWorkedCard("done");
    const entry = { ...logged, date: "20260305", projectId: TEAMWORK_PROJECT, cardId, loggedAt: null };
    const press = () =>
      tracker === "teamwork"
        ? app.teamwork.logTime({ ...entry, tagIds: [] })
        : app.time.logToClockify({ ...logged, cardId, loggedAt: null });
    const before = { teamwork, clockify }[tracker].entries.length;
    const answers = await Promise.allSettled([press(), press()]);
    expect(answers.map(({ status }) => status).sort()).toEqual(["fulfilled", "rejected"]);
    expect({ teamwork, clockify }[tracker].entries.length - before).toBe(1);
  });

  it("stay logged when the session's record is gone, and on another board", async () => {
    await openShop(["clockify"]);
    const id = await addWorkedCard("done");
    await app.time.logToClockify({ ...logged, cardId: id });
    await (await ctx.getSessionManager(slug)).remove(id);
    const entry = { minutes: 0, logged: { destination: "clockify" } };
    expect(await app.time.openTime({ slug, cardId: id })).toMatchObject(entry);
    await ctx.registry.add("", "Shelf");
    const { moved } = await app.board.moveCards({ sourceSlug: slug, destSlug: "shelf", cardIds: [id] });
    const cardId = moved[0]?.newId ?? "";
    expect(await app.time.openTime({ slug: "shelf", cardId })).toMatchObject(entry);
  });

  it("are not those that Focus has on its own time sheet", async () => {
    await openShop(["marrowby"], { isOn: true });
    const cardId = await addWorkedCard("backlog");
    const { id: sessionId } = await (await ctx.getFocusStore()).createFrom("", {});
    await app.focus.adoptCard({ sessionId, projectSlug: slug, cardId });
    await board.updateCard(cardId, { columnId: "in-progress", inProgressSince: Date.now() - 7 * MINUTE });
    await app.focus.completeTrackedCard({ sessionId });
    expect((await board.getCard(cardId))?.totalTimeMs).toBeGreaterThan(16 * MINUTE);
    expect(await hours()).toEqual({ ...NONE, marrowby: [10] });
  });
});

it("tells of a comment that waits when the time is logged by itself", async () => {
  await openShop(["marrowby"], { isOn: true });
  const id = await addWorkedCard();
  const sessions = await ctx.getSessionManager(slug);
  await sessions.setTicketCommentDraft(id, { text: "The homepage is there.", updatedAt: "" });
  await toColumn(id, "done");
  expect((await hours()).notices).toEqual(["A comment for SHOP-7 waits. Review it in Log time."]);
  expect(marrowby.comments).toEqual([]);
  await app.marrowby.addIssueComment({ issueKey: "SHOP-7", body: "It is there.", slug, cardId: id });
  expect((await hours()).notices).toEqual([]);
});
