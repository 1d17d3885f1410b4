/*
 * Drives a server against a fake Teamwork and checks how many minutes of a card's work reach it,
 * and which notices the cards get. The tests set up the past directly: they write worked time,
 * session states and old timestamps into the stores, then move the card to Done or run a
 * maintenance tick. `hours` waits for background logging and returns what came out. The helpers
 * share `ctx` and `app`, so a test must open its shops first, and may swap in a new server
 * halfway. The last test does the same for hours of Focus, which are logged by request.
 */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { SessionRecord } from "../../../common/records/session.js";
import {
  fileSandbox,
  openTeamCloud,
  runProgram,
  TEAMWORK_PROJECT,
  type TeamworkService,
} from "../../../test/bench/index.js";
import { followSilence } from "../../boot/maintenance/stood-still.js";
import { runMaintenanceTick } from "../../boot/maintenance/tick.js";
import { resumeInterruptedSessions } from "../../boot/recovery.js";
import { loadConfig } from "../../store/config.js";
import { getDataDir } from "../../store/paths.js";
import { changeCardTimes } from "../../store/sessions/card-times.js";
import { openServer, openShop, openTrackers, type ShopServer, type Trackers } from "./shop.fixture.js";

const MINUTE = 60_000;
const slug = "shop";
const ENTRIES = "POST /projects/api/v3/projects/*/time.json";

/**
 * Tests reassign `ctx` and `app` to imitate a restart. `board`, `put` and `hours` read them at
 * call time, so they follow to the new server.
 */
let trackers: Trackers;
let teamwork: TeamworkService;
let ctx: ShopServer["ctx"];
let app: ShopServer["app"];

beforeEach(async () => {
  trackers = await openTrackers();
  ({ teamwork } = trackers);
});

/**
 * `names` comes after the spread, so options can't replace it. The test that moves a card needs
 * "shelf" as its destination.
 */
async function openShops(options: Parameters<typeof openShop>[1] = {}): Promise<void> {
  ({ ctx, app } = await openShop(trackers, { ...options, names: ["Shop", "Shelf"] }));
}

const ago = (minutes: number) => new Date(Date.now() - minutes * MINUTE).toISOString();
const board = () => ctx.getBoardManager(slug);
const put = (cardId: string, toColumnId: string) => app.board.moveCard({ slug, cardId, toColumnId });

/**
 * `writeSessions` gets the whole map, so the other sessions are spread in. The list is read after
 * a missing record has been created.
 */
async function changeSession(cardId: string, change: Partial<SessionRecord>): Promise<void> {
  const sessions = await ctx.getSessionManager(slug);
  const record = (await sessions.get(cardId)) ?? (await sessions.create(cardId, "/nowhere", 0));
  await sessions.writeSessions({ ...(await sessions.list()), [cardId]: { ...record, ...change } });
}

/**
 * The card starts in review, so its clock stands still and holds just `workedMinutes`. The session
 * is three days old by default, long enough to contain the 11-hour nights below.
 */
async function addCard(workedMinutes: number, sessionMinutes = 60 * 24 * 3): Promise<string> {
  const input = { title: "Homepage", prompt: "", isolation: "worktree", baseRef: "main" } as const;
  const { id } = await (await board()).createCard({ ...input, columnId: "review" });
  await (await board()).updateCard(id, { totalTimeMs: workedMinutes * MINUTE });
  await changeSession(id, { state: "review", startedAt: ago(sessionMinutes) });
  return id;
}

/** Returns the minutes that Teamwork got, and the notices on the cards. */
async function hours(project = slug) {
  // Logging runs in the background after a move. Without this wait, the entries and notices could
  // be read too early. The entries are those of all projects; only the notices depend on
  // `project`.
  await ctx.timeAutoLog.idle();
  const notices = Object.values(await app.marrowby.ticketSyncNotices({ slug: project }));
  return [
    teamwork.entries.map((entry) => Number(entry.hours) * 60 + Number(entry.minutes)),
    notices.map(({ message }) => message),
  ];
}
const messageOf = (time: string) => `Time was not logged: ${time} of work. Log time sends it to Teamwork.`;

describe("the hours of a card", () => {
  // Teamwork stays silent in both cases. With `isDone` it creates the entry all the same, so the
  // next server must find it; otherwise the next server must send it again.
  it.each([{ silent: true }, { silent: true, isDone: true }])(
    "are logged once if the server is killed while Teamwork answers %j",
    async (reply) => {
      await openShops();
      const id = await addCard(10);
      const comeBack = teamwork.replace(ENTRIES, reply);
      await put(id, "done");
      await changeSession(id, { state: "completed" });
      // The request must be out before the normal reply is restored, or it would be answered and
      // nothing would hang.
      await expect.poll(() => teamwork.requestsTo(ENTRIES).length).toBe(1);
      comeBack();
      // A killed process can't release its locks, and here the hanging server still runs. Removing
      // the locks lets the next server start without waiting for it.
      await rm(join(getDataDir(), "locks"), { recursive: true });
      const killed = ctx;
      // The next server must not share a queue with the one that hangs.
      vi.resetModules();
      const next = await import("../../boot/create-server-context.js");
      // The tick has to come from the reloaded modules too, because the one imported at the top
      // belongs to the first server's modules.
      const { runMaintenanceTick: tick } = await import("../../boot/maintenance/tick.js");
      ctx = next.createServerContext(await loadConfig());
      await tick(ctx, undefined, { longestMs: 60_000 });
      // Teamwork may still be creating the entry.
      expect(await hours()).toEqual([reply.isDone ? [10] : [], []]);
      // Moves the deadline into the past instead of waiting two minutes. `findLost` then stops
      // throwing `StillPendingError` and returns null if Teamwork has no entry, which permits
      // sending again.
      await changeCardTimes(slug, id, ({ lost, ...times }) => ({
        ...times,
        ...(lost && { lost: { ...lost, entry: { ...lost.entry, mayComeUntil: ago(1) } } }),
      }));
      await ctx.timeAutoLog.goOn(slug, await board());
      expect(await hours()).toEqual([[10], []]);
      // Otherwise its request ends during another test, and writes there.
      await killed.timeAutoLog.idle(1_000);
    },
  );

  it("stay open if the card moves back from Done and is started again", async () => {
    await openShops({ isOn: false });
    const id = await addCard(30);
    await put(id, "done");
    await changeSession(id, { state: "completed" });
    expect(await hours()).toEqual([[], [messageOf("30 min")]]);
    await put(id, "review");
    // The new session begins when the card already has 30 minutes. The notice must still say 40
    // and not 10, because `noteReported` has kept the start of the time that is open.
    await (await ctx.getSessionManager(slug)).create(id, "/nowhere", 30 * MINUTE);
    await changeSession(id, { startedAt: ago(20) });
    await (await board()).updateCard(id, { totalTimeMs: 40 * MINUTE });
    await put(id, "done");
    expect(await hours()).toEqual([[], [messageOf("40 min")]]);
  });

  it.each(["review", "in-progress"])("move with it from %s to another board", async (columnId) => {
    await openShops();
    const id = await addCard(10);
    await put(id, "in-progress");
    // 10 minutes on the card and 18 on its running clock make 28, which the notice gives as 30
    // min. From "review" the clock has stopped before the move, from "in-progress" it still runs.
    await (await board()).updateCard(id, { inProgressSince: Date.now() - 18 * MINUTE });
    await put(id, columnId);
    const { moved } = await app.board.moveCards({ sourceSlug: slug, destSlug: "shelf", cardIds: [id] });
    // The card gets a new id on the other board, so the old one can't be used here.
    await app.board.moveCard({ slug: "shelf", cardId: moved[0]?.newId ?? "", toColumnId: "done" });
    expect(await hours("shelf")).toEqual([[], [messageOf("30 min")]]);
  });

  it("cause a notice if they are more than one entry allows", async () => {
    await openShops();
    await put(await addCard(20 * 60), "done");
    const rest =
      "Time was logged in part: 16 h, the most that one entry takes. Log the other 4 h with Log time.";
    expect(await hours()).toEqual([[16 * 60], [rest]]);
  });

  it.each<[string, (cardId: string) => Promise<void>]>([
    [
      "on, while its agent waited for an answer",
      async (id) => {
        const manager = ctx.terminalManager;
        vi.spyOn(manager, "isAlive").mockReturnValue(true);
        vi.spyOn(manager, "quietFor").mockReturnValue(true);
        const now = Date.now();
        // Replays the silence in steps of 30 minutes, from 10.5 hours ago up to now, as if the
        // server had looked regularly.
        for (let minutes = 11 * 60 - 30; minutes >= 0; minutes -= 30) {
          vi.spyOn(Date, "now").mockReturnValue(now - minutes * MINUTE);
          await followSilence(ctx);
        }
        // The real clock must be back before the card is moved to Done, since that move reads the
        // time.
        vi.mocked(Date.now).mockRestore();
        await changeSession(id, { state: "review" });
      },
    ],
    [
      "off",
      async (id) => {
        await changeSession(id, { state: "running", interruptedAt: ago(11 * 60) });
        await resumeInterruptedSessions(ctx);
      },
    ],
    [
      "on, while its card was paused",
      async (id) => {
        // Eleven hours exceed `LONGEST_PAUSE_MS`, so `idleSince` reports the pause as idle from
        // its start, and the tick can subtract it.
        await changeSession(id, { state: "paused", updatedAt: ago(11 * 60) });
        await runMaintenanceTick(ctx, undefined, { longestMs: 60_000 });
      },
    ],
    [
      "on for an hour of a pause, and asleep then",
      async (id) => {
        await changeSession(id, { state: "paused", updatedAt: ago(11 * 60) });
        const card = await (await board()).getCard(id);
        const now = Date.now();
        const clock = vi.spyOn(Date, "now");
        // Looks every 4 minutes during the first hour of the pause, when it is still too short to
        // count as idle. After the ten-hour gap, that hour must be subtracted as well, or 2 hours
        // would be logged instead of 1.
        for (let minutes = 11 * 60; minutes >= 10 * 60; minutes -= 4) {
          clock.mockReturnValue(now - minutes * MINUTE);
          if (card) await ctx.timeAutoLog.cardSeen(slug, card);
        }
        clock.mockRestore();
      },
    ],
    [
      "off, while its card was paused, which is completed at once",
      async (id) => {
        await changeSession(id, { state: "paused", updatedAt: ago(11 * 60) });
        await app.session.approve({ slug, taskId: id });
      },
    ],
    [
      "off, after its agent had crashed",
      async (id) => {
        await changeSession(id, { state: "failed", updatedAt: ago(11 * 60) });
        await put(id, "review");
      },
    ],
    [
      "on, while its agent went on without a server",
      async (id) => {
        await changeSession(id, { state: "running", lastOutputAt: ago(11 * 60) });
        const event = ["--event", "PreToolUse", "--tool-name", "Bash"];
        const words = ["hooks", "ingest", "--source", slug, "--task-id", id, ...event];
        // The hook runs as a process of its own, so it needs the data directory to reach the same
        // records as the server.
        await runProgram(fileSandbox(), words, { input: "{}", env: { PLENARA_DATA_DIR: getDataDir() } });
      },
    ],
  ])("don't include the night in which this computer was %s", async (_, sleep) => {
    await openShops();
    const id = await addCard(0);
    await put(id, "in-progress");
    // The clock has run for 11 h 58 min. Without the 11 hours that `sleep` sets up, 58 minutes
    // remain, which are logged as 60.
    await (await board()).updateCard(id, { inProgressSince: Date.now() - (11 * 60 + 58) * MINUTE });
    await sleep(id);
    await put(id, "done");
    expect(await hours()).toEqual([[60], []]);
  });

  /** Opens the project on a board that the team shares. */
  async function openTeam() {
    const team = await openTeamCloud();
    const shop = team.addProject(slug);
    team.addProject("shelf");
    vi.stubEnv("VOXBURY_API_TOKEN", team.token);
    const cloud = { enabled: true, workersUrl: team.url, mcpTransport: "http" };
    await openShops({ settings: { cloud }, project: { cloudSynced: true, cloudBrain: team.url } });
    return shop;
  }

  // The session was taken as Ann and the card later belongs to Bob, so `idleSince` treats it as
  // taken over and allows no time by hand, even after a short pause.
  const ann = { name: "Ann" };
  // The number after the name is how many hours pass after the first 58 minutes. In the first
  // three rows only those 58 count, logged as 60. In the last, a pause of 3 hours is below the
  // limit of 6, so all 238 minutes stay.
  it.each<[string, number, Partial<SessionRecord>, number]>([
    ["when this computer was off", 3, { state: "running", interruptedAt: ago(3 * 60) }, 60],
    ["after a pause", 11, { state: "paused", updatedAt: ago(11 * 60) }, 60],
    ["who went on with it", 3, { state: "paused", updatedAt: ago(3 * 60), takenAs: [ann] }, 60],
    // The user may have worked by hand.
    ["in the same afternoon", 3, { state: "paused", updatedAt: ago(3 * 60) }, 3 * 60 + 58],
  ])(
    "include only what this machine may have worked if a colleague finishes the card %s",
    async (_, hoursLater, session, minutes) => {
      const shop = await openTeam();
      const workedMinutes = hoursLater * 60 + 58;
      const id = await addCard(0, workedMinutes);
      await put(id, "in-progress");
      // This machine must have noted that it took up the card before the colleague's change
      // replaces the card's state.
      await ctx.timeAutoLog.idle();
      await changeSession(id, session);
      const time = { total_time_ms: workedMinutes * MINUTE, in_progress_since: null };
      // Writes to the cloud's row directly, as another machine's change would arrive. The clock is
      // stopped and the total already holds all the time, so the tick has to work out this
      // machine's share.
      Object.assign(shop.cards[0] ?? {}, { column_id: "done", primary_assignee_name: "Bob", ...time });
      ({ ctx, app } = await openServer());
      await runMaintenanceTick(ctx, undefined, { longestMs: 60_000 });
      expect(await hours()).toEqual([[minutes], []]);
    },
  );

  it("don't include the work of a colleague", async () => {
    const shop = await openTeam();
    const id = await addCard(0);
    /** Advances the card's clock in the team cloud, which all machines share. */
    const run = (minutes: number) => {
      const [card = {}] = shop.cards;
      card.total_time_ms = Number(card.total_time_ms) + minutes * MINUTE;
    };
    const work = async (minutes: number) => {
      await put(id, "in-progress");
      // `noteRestOrReturn` reads the card's total in the background. If the clock advanced first,
      // these minutes would count as a colleague's.
      await ctx.timeAutoLog.idle();
      run(minutes);
      await put(id, "review");
      await ctx.timeAutoLog.idle();
    };
    await work(9);
    Object.assign(shop.cards[0] ?? {}, {
      column_id: "in-progress",
      in_progress_since: Date.now() - 60 * MINUTE,
    });
    // The clock now runs for the colleague, so standing still here must subtract nothing.
    // `subtractIdleTime` leaves the times alone while `rest` is set.
    await ctx.timeAutoLog.stoodStill(slug, id, Date.now() - 60 * MINUTE);
    Object.assign(shop.cards[0] ?? {}, { column_id: "review", in_progress_since: null });
    run(60);
    // The total goes from 69 to 78 minutes. On return, `throughMs` becomes 69 - 9 = 60, so 18
    // minutes are this machine's, logged as 20.
    await work(9);
    const elsewhere = async () => (await app.time.openTime({ slug, cardId: id })).isTakenUpElsewhere;
    expect(await elsewhere()).toBe(false);
    run(60);
    expect(await elsewhere()).toBe(true);
    Object.assign(shop.cards[0] ?? {}, { column_id: "done" });
    await runMaintenanceTick(ctx, undefined, { longestMs: 60_000 });
    expect(await hours()).toEqual([[20], []]);
  });
});

it("logs and marks hours of Focus once, even if the page closes and responses get lost", async () => {
  await openShops();
  const { id: sessionId } = await app.focus.create();
  const { timeEntries } = await app.focus.addTimeEntry({
    sessionId,
    date: "2026-03-10",
    durationMs: 60 * MINUTE,
  });
  const focusTime = { sessionId, entryIds: timeEntries.map(({ id }) => id), ms: 60 * MINUTE };
  const time = { date: "20260310", hours: 1, minutes: 0, description: "Research", focusTime };
  const press = () => app.teamwork.logTime({ ...time, projectId: TEAMWORK_PROJECT });
  // Teamwork creates the entry but drops the connection, and the lookup that follows fails too.
  // `findOrFail` then can't tell whether the entry exists, so the user is told that it may be
  // there.
  const comeBack = [
    teamwork.replace(ENTRIES, { drop: true, isDone: true }),
    teamwork.replace("GET /projects/api/v3/projects/*/time.json", { status: 503 }),
  ];
  await expect(press()).rejects.toThrow("may be there already");
  for (const back of comeBack) back();
  // Now the lookup works and finds the entry, so the second press is refused instead of sending
  // again, and the Focus entry still ends up marked as logged.
  await expect(press()).rejects.toThrow("Logged already: Teamwork has this time.");
  expect(teamwork.entries).toHaveLength(1);
  const { session } = await app.focus.get({ sessionId });
  expect(session?.timeEntries).toMatchObject([{ loggedAt: expect.any(String) }]);
});
