/*
 * Checks that work done after an entry gets an entry of its own, with neither lost nor doubled
 * minutes. The first group of tests runs once for an agent's recorded runs and once for a card's
 * session. Each test lets time pass on a mocked clock, moves the card to Done or presses Log time,
 * and compares the minutes that the Teamwork test service has received. The service and the server
 * are opened anew before each test.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { TEAMWORK_PROJECT, type TeamworkService } from "../../../test/bench/index.js";
import { openShop, openTrackers, type ShopServer } from "./shop.fixture.js";

const MINUTE = 60_000;
const slug = "shop";
const session = "planner";
const ENTRIES = "POST /projects/api/v3/projects/*/time.json";
const LIST = "GET /projects/api/v3/projects/*/time.json";

let teamwork: TeamworkService;
let ctx: ShopServer["ctx"];
let app: ShopServer["app"];

beforeEach(async () => {
  const trackers = await openTrackers();
  ({ teamwork } = trackers);
  // Only Date is mocked. Real timers keep running, so requests to the test services can still
  // finish.
  vi.useFakeTimers({ toFake: ["Date"] });
  ({ ctx, app } = await openShop(trackers));
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Lets time pass while the server's regular checks run every minute. The extra second is needed because the mocked
 * clock doesn't move by itself.
 */
async function later(minutes: number): Promise<void> {
  // Goes minute by minute, so that the checks see steady work and not one big jump. For example,
  // later(30) runs 30 checks and moves the clock by 30 minutes and 1 second.
  for (let left = minutes; left > 0; left--) {
    vi.setSystemTime(Date.now() + MINUTE);
    await ctx.timeAutoLog.followClock();
  }
  vi.setSystemTime(Date.now() + 1000);
}

/** Who works on the card: an agent that records its own runs, or the card's session. */
const workers = {
  async run(cardId: string, minutes: number) {
    await app.board.agentRunStart({ slug, session, cardId });
    await later(minutes);
    await app.board.agentRunEnd({ slug, session, cardId });
  },
  async session(cardId: string, minutes: number) {
    const card = await (await ctx.getBoardManager(slug)).getCard(cardId);
    await (await ctx.getSessionManager(slug)).create(cardId, "/nowhere", card?.totalTimeMs ?? 0);
    await app.board.moveCard({ slug, cardId, toColumnId: "in-progress" });
    await later(minutes);
    await app.board.moveCard({ slug, cardId, toColumnId: "review" });
  },
};

async function putDone(cardId: string): Promise<void> {
  // Runs no check and only adds the extra second, so the move to Done is later than what came
  // before it.
  await later(0);
  await app.board.moveCard({ slug, cardId, toColumnId: "done" });
  await ctx.timeAutoLog.idle();
}

async function pressLogTime(cardId: string): Promise<void> {
  // Takes the open minutes and "loggedAt" at the moment of pressing, like a form that was just
  // opened.
  const { minutes, loggedAt } = await app.time.openTime({ slug, cardId });
  const entry = { date: "2026-03-05", hours: 0, minutes, description: "By hand" };
  await app.teamwork.logTime({ ...entry, projectId: TEAMWORK_PROJECT, slug, cardId, loggedAt });
}

/**
 * Makes Teamwork create the entry but lose its response. Teamwork can't be asked for its entries until the returned
 * function is called.
 */
function loseAnswer(): () => void {
  // The list has to fail too. Otherwise the server would find the entry right after its response
  // got lost.
  const back = [
    teamwork.replace(ENTRIES, { drop: true, isDone: true }),
    teamwork.replace(LIST, { status: 503 }),
  ];
  return () => {
    for (const comeBack of back) comeBack();
  };
}

/**
 * Adds up both fields, so the tests don't depend on how an hour is split: 1 h 0 min and 0 h 60 min
 * both give 60.
 */
const logged = () => teamwork.entries.map(({ hours, minutes }) => Number(hours) * 60 + Number(minutes));

describe.each(Object.entries(workers))("work after an entry: %s", (_, work) => {
  const addCard = async () => {
    const cards = [{ title: "Homepage", prompt: "Build it" }];
    const { created } = await app.board.agentCreateCards({ slug, session, cards });
    return created[0]?.id ?? "";
  };

  it("is logged even if the entry's response got lost", async () => {
    const id = await addCard();
    await work(id, 30);
    const comeBack = loseAnswer();
    await putDone(id);
    comeBack();
    await app.board.moveCard({ slug, cardId: id, toColumnId: "review" });
    await putDone(id);
    // Teamwork can be asked again by now. The second move to Done must find the first entry and
    // not send the 30 minutes once more.
    expect(logged()).toEqual([30]);
    await later(0);

    await app.board.moveCard({ slug, cardId: id, toColumnId: "review" });
    await work(id, 120);
    await putDone(id);
    expect(logged()).toEqual([30, 120]);
  });

  it("is logged even if the user has logged time before", async () => {
    const id = await addCard();
    await work(id, 60);
    await pressLogTime(id);
    await later(0);
    await work(id, 120);
    await putDone(id);
    expect(logged()).toEqual([60, 120]);
  });
});

// Both cards go through the same steps, but the second one's entry loses its response. The run is
// still going when the first hour is logged, so its end has to yield 120 minutes and not 180.
it("after an entry, a run continues as a new one, even if the entry is only found after the run", async () => {
  const cards = ["told", "lost"].map((title) => ({ title, prompt: "Build it" }));
  const { created } = await app.board.agentCreateCards({ slug, session, cards });
  for (const { id: cardId } of created) {
    const isLost = cardId === created[1]?.id;
    const comeBack = isLost ? loseAnswer() : () => undefined;
    await app.board.agentRunStart({ slug, session, cardId });
    await later(60);
    // Read before the entry is made, so it is outdated when the second form sends it below.
    const { loggedAt } = await app.time.openTime({ slug, cardId });
    // For the card with the lost response this press fails, which is expected here.
    await pressLogTime(cardId).catch(() => undefined);
    // A form that was opened before the entry still shows the same hour.
    const entry = { date: "2026-03-05", hours: 1, minutes: 0, description: "Again", slug, cardId, loggedAt };
    await expect(app.teamwork.logTime({ ...entry, projectId: TEAMWORK_PROJECT })).rejects.toThrow();
    await later(120);
    await app.board.agentRunEnd({ slug, session, cardId });
    // Only now, after the run has ended, can the server find the lost entry.
    comeBack();
    await putDone(cardId);
  }
  expect(logged()).toEqual([60, 120, 60, 120]);
});
