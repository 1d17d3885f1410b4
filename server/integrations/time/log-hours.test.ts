import { beforeEach, describe, expect, it } from "vitest";
import { unloggedTime } from "../../../common/time/entries.js";
import { TEAMWORK_PROJECT, type TeamworkService } from "../../../test/bench/index.js";
import { openServer, openShop, openTrackers, type ShopServer } from "./shop.fixture.js";

const HOUR = 3_600_000;
const slug = "shop";
const ENTRIES = "POST /projects/api/v3/projects/*/time.json";
const ON_TASK = "POST /projects/api/v3/tasks/*/time.json";
const LIST = "GET /projects/api/v3/projects/*/time.json";
/**
 * Teamwork stores the entry but its reply is lost. With `drop` alone nothing is stored, so the
 * sender sees a lost reply in both cases and can't tell them apart by that.
 */
const AT_ONCE = { drop: true, isDone: true };

/**
 * These are reassigned before each test, and `ctx` and `app` also on a restart within a test. The
 * holders below read `app` when called, so after a restart the same holder talks to the new
 * server.
 */
let teamwork: TeamworkService;
let ctx: ShopServer["ctx"];
let app: ShopServer["app"];

beforeEach(async () => {
  const trackers = await openTrackers();
  ({ teamwork } = trackers);
  ({ ctx, app } = await openShop(trackers, { isOn: false }));
});

type Extra = Partial<Parameters<typeof app.teamwork.logTime>[0]>;

/**
 * Something with an hour to log. `openForm` returns the action of the form's "Log time" button, with what the form
 * knows now. `left` returns the minutes that aren't logged yet.
 */
interface Holder {
  /**
   * Two steps, so that a test can change things between opening the form and pressing the button.
   * The returned action keeps what was read at opening, however late or often it is called.
   */
  openForm(): Promise<(extra?: Extra) => Promise<unknown>>;
  left(): Promise<number>;
}

/**
 * One hour, the same amount that both holders have to log. Since the fields are the same each
 * time, two holders yield equal entries in Teamwork.
 */
const entry = {
  date: "2026-03-10",
  hours: 1,
  minutes: 0,
  description: "Research",
  projectId: TEAMWORK_PROJECT,
};

async function card(): Promise<Holder> {
  const board = await ctx.getBoardManager(slug);
  const input = { title: "Homepage", prompt: "", columnId: "review", isolation: "worktree", baseRef: "main" };
  // `isolation` is given again because in `input` its type has widened to `string`.
  const { id: cardId } = await board.createCard({ ...input, isolation: "worktree" });
  await board.updateCard(cardId, { totalTimeMs: HOUR });
  const sessions = await ctx.getSessionManager(slug);
  const record = await sessions.create(cardId, "/nowhere", 0);
  const startedAt = new Date(Date.now() - 3 * HOUR).toISOString();
  // Moves the start back three hours, so the hour of work fits between the start and now.
  await sessions.writeSessions({ [cardId]: { ...record, startedAt } });
  return {
    async openForm() {
      const { loggedAt } = await app.time.openTime({ slug, cardId });
      // `extra` is spread last, so a test can override any field, including what the form read.
      return (extra) => app.teamwork.logTime({ ...entry, slug, cardId, loggedAt, ...extra });
    },
    left: async () => (await app.time.openTime({ slug, cardId })).minutes,
  };
}

async function focus(): Promise<Holder & { sessionId: string }> {
  const { id: sessionId } = await app.focus.create();
  await app.focus.addTimeEntry({ sessionId, date: "2026-03-10", durationMs: HOUR });
  // Reads the session anew on each call, so `left` follows later changes while an open form keeps
  // its old ids and sum.
  const open = async () => {
    const { session } = await app.focus.get({ sessionId });
    return unloggedTime(session?.timeEntries ?? [], null);
  };
  return {
    sessionId,
    async openForm() {
      const { entryIds, ms } = await open();
      // The sum goes along with the ids, so a line whose hours changed after the form was opened
      // can be noticed: the ids alone would still match.
      const focusTime = { sessionId, entryIds: [...entryIds], ms };
      return (extra) => app.teamwork.logTime({ ...entry, focusTime, ...extra });
    },
    left: async () => (await open()).ms / 60_000,
  };
}

const fulfilled = (answers: PromiseSettledResult<unknown>[]) =>
  answers.filter(({ status }) => status === "fulfilled").length;

describe.each([
  ["a card", card],
  ["a session in Focus", focus],
])("an hour of %s reaches Teamwork once", (_, make) => {
  it("if three windows log it at the same moment", async () => {
    const holder = await make();
    // All three forms are opened before the first press, so each of them still believes that the
    // hour is unlogged.
    const presses = [await holder.openForm(), await holder.openForm(), await holder.openForm()];
    // Two of the presses are expected to reject, which `Promise.all` would turn into a failure.
    // Which one wins doesn't matter.
    expect(fulfilled(await Promise.allSettled(presses.map((press) => press())))).toBe(1);
    expect([teamwork.entries.length, await holder.left()]).toEqual([1, 0]);
  });

  it("if the page is reloaded while Teamwork is slow", async () => {
    const holder = await make();
    teamwork.replace(ENTRIES, { isDone: true, delayMs: 1_500, json: { timelog: { id: 1 } } });
    const first = (await holder.openForm())();
    // Waits until the first request has reached Teamwork. Otherwise the second form could be
    // opened before anything was in flight.
    await expect.poll(() => teamwork.requestsTo(ENTRIES).length).toBe(1);
    const again = (await holder.openForm())();
    expect(fulfilled(await Promise.allSettled([first, again]))).toBe(1);
    expect([teamwork.entries.length, await holder.left()]).toEqual([1, 0]);
  });

  it.each([false, true])("if its response got lost, and the server was restarted: %s", async (isNew) => {
    const holder = await make();
    // With the list failing too, the server can't look up whether the entry was stored, so the
    // outcome stays unknown until both replies are restored.
    const back = [teamwork.replace(ENTRIES, AT_ONCE), teamwork.replace(LIST, { status: 503 })];
    await expect((await holder.openForm())()).rejects.toThrow("so the entry may be there already");
    const sentence = "Teamwork may have this time already. Try again when it answers.";
    await expect((await holder.openForm())()).rejects.toThrow(sentence);
    for (const comeBack of back) comeBack();
    if (isNew) ({ ctx, app } = await openServer());
    // The press is rejected, yet the time counts as logged from then on: one entry, and 0 minutes
    // left instead of 60.
    await expect((await holder.openForm())()).rejects.toThrow("Logged already: Teamwork has this");
    expect([teamwork.entries.length, await holder.left()]).toEqual([1, 0]);
  });

  it.each([
    ["refused", { status: 502 }, "Failed to log time: 502"],
    ["cut off", { drop: true }, "Could not reach Teamwork"],
    ["taken, and only its answer got lost", AT_ONCE, null],
  ])("if there is an equal entry on that day, and this one is %s", async (_, reply, failure) => {
    // Another holder logs an equal entry first. Finding such an entry therefore doesn't prove that
    // this holder's hour arrived, and the counts below start from 1.
    await (await (await make()).openForm())();
    const holder = await make();
    // Only one reply is replaced and the list keeps working, so a lost reply can be checked within
    // the same press. That is why the last case succeeds with no error.
    teamwork.replace(ENTRIES, { ...reply, times: 1 });
    const sent = (await holder.openForm())();
    if (failure) {
      await expect(sent).rejects.toThrow(failure);
      expect([teamwork.entries.length, await holder.left()]).toEqual([1, 60]);
      // Teamwork may still be creating the entry, so the next attempt would have to wait.
      if ("drop" in reply) return;
      await (await holder.openForm())();
    } else await sent;
    expect([teamwork.entries.length, await holder.left()]).toEqual([2, 0]);
  });

  it("if the first attempt was refused, and reuses the task that was created for it", async () => {
    const holder = await make();
    const newTask = { title: "Research", description: "" };
    teamwork.replace(ON_TASK, { status: 400, times: 1 });
    const press = await holder.openForm();
    await expect(press({ newTask })).rejects.toThrow("Failed to log time: 400");
    expect(await holder.left()).toBe(60);
    // Asks for a new task again, from the same form. The first press had created one before its
    // time was refused, so there must still be one task, now with one entry.
    await press({ newTask });
    expect([teamwork.tasks.size, teamwork.entries.length, await holder.left()]).toEqual([1, 1, 0]);
  });
});

describe("a line of a time sheet that is corrected", () => {
  const lineOf = async (sessionId: string) => {
    const { session } = await app.focus.get({ sessionId });
    return { sessionId, entryId: session?.timeEntries[0]?.id ?? "" };
  };

  it("before it is logged is never billed with its old hours", async () => {
    const { sessionId, openForm, left } = await focus();
    const press = await openForm();
    // The open form still holds 1 hour for this line, while the line now says 3. The press must
    // fail and leave all 180 minutes unlogged.
    await app.focus.updateTimeEntry({ ...(await lineOf(sessionId)), overrideMs: 3 * HOUR });
    await expect(press()).rejects.toThrow("3h 0m 00s is left to log.");
    expect([teamwork.entries.length, await left()]).toEqual([0, 180]);
  });

  it("while it is being logged stays as it was logged, and other lines don't wait", async () => {
    const { sessionId, openForm } = await focus();
    const line = await lineOf(sessionId);
    teamwork.replace(ENTRIES, { isDone: true, delayMs: 1_500, json: { timelog: { id: 1 } } });
    const sent = (await openForm())();
    await expect.poll(() => teamwork.requestsTo(ENTRIES).length).toBe(1);
    const { timeEntries } = await app.focus.addTimeEntry({ sessionId, date: "2026-03-10", durationMs: HOUR });
    // Picks the added line by excluding the first one's id, which was read before the addition.
    const other = timeEntries.find(({ id }) => id !== line.entryId)?.id ?? "";
    await app.focus.deleteTimeEntry({ sessionId, entryId: other });
    expect(teamwork.entries).toHaveLength(1);
    await expect(app.focus.updateTimeEntry({ ...line, overrideMs: 3 * HOUR })).rejects.toThrow(
      "This entry was already logged to Teamwork",
    );
    // Lets the delayed request finish within the test, and fails the test if the log itself was
    // rejected.
    await sent;
  });

  it.each([
    ["is refused where Teamwork has it", AT_ONCE, "This entry was already logged to Teamwork"],
    ["counts where Teamwork has not", { drop: true }, null],
  ])("after its response got lost %s", async (__, reply, refusal) => {
    const { sessionId, openForm, left } = await focus();
    const change = { ...(await lineOf(sessionId)), overrideMs: 3 * HOUR };
    const back = [teamwork.replace(ENTRIES, reply), teamwork.replace(LIST, { status: 503 })];
    await expect((await openForm())()).rejects.toThrow("so the entry may be there already");
    // While the list fails, nobody can tell whether the old hours were stored, so the correction
    // is held off instead of being accepted or refused for good.
    await expect(app.focus.updateTimeEntry(change)).rejects.toThrow("Try again when it answers.");
    for (const comeBack of back) comeBack();
    // Repeats the correction with no new press in between, so the correction itself has to settle
    // what became of the lost entry.
    const changed = app.focus.updateTimeEntry(change);
    if (refusal) await expect(changed).rejects.toThrow(refusal);
    else await changed;
    // If Teamwork has the entry, the line counts as logged and 0 is left. If not, the corrected 3
    // hours are left, which is 180 minutes.
    expect(await left()).toBe(refusal ? 0 : 180);
  });
});

it.each([
  ["", false],
  [", also when the answer to its time got lost", true],
])("a task that is created with the time follows its card, which is already done%s", async (_, isLost) => {
  const board = await ctx.getBoardManager(slug);
  const { id: cardId } = await board.createCard({
    ...{ title: "Homepage", prompt: "", columnId: "backlog", isolation: "worktree", baseRef: "main" },
  });
  // The card is done before it has a task, so this move has no task to complete. That has to
  // happen when the time is logged.
  await app.board.moveCard({ slug, cardId, toColumnId: "done" });
  const time = { ...entry, slug, cardId, loggedAt: null, markTaskComplete: true };
  const press = () => app.teamwork.logTime({ ...time, newTask: { title: "Homepage", description: "" } });
  if (isLost) {
    const back = [
      teamwork.replace(ON_TASK, AT_ONCE),
      teamwork.replace("GET /projects/api/v3/tasks/*/time.json", { status: 503 }),
    ];
    await expect(press()).rejects.toThrow("so the entry may be there already");
    for (const comeBack of back) comeBack();
    // Although this press is rejected, the checks below still apply: the task must be completed
    // and linked to the card in this case too.
    await expect(press()).rejects.toThrow("Logged already");
  } else await press();
  const [task] = teamwork.tasks.values();
  // Polls, because the task may be updated only after the press has been answered.
  await expect.poll(() => teamwork.tasks.get(task?.id ?? 0)).toMatchObject({ isComplete: true, stageId: 33 });
  expect(await board.getCard(cardId)).toMatchObject({
    teamworkTicketId: task?.id,
    teamworkTicketTitle: "Homepage",
  });
});
