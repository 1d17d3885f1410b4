/*
 * Checks how many minutes a card reports after the computer's clock has jumped or its agent has
 * paused. Time moves only when a test moves the faked date, and the server notices it only when a
 * test runs a check, so the order of jumps and checks is what tells the cases apart. The expected
 * minutes are those that the form offers: 12 worked minutes come out as 15, and 72 as 75.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { runMaintenanceTick } from "../../boot/maintenance/tick.js";
import { openShop, openTrackers, type ShopServer } from "./shop.fixture.js";

const MINUTE = 60_000;
const slug = "shop";
const session = "planner";

let ctx: ShopServer["ctx"];
let app: ShopServer["app"];

beforeEach(async () => {
  const trackers = await openTrackers();
  // Fakes the date alone, so that real timers and waiting for the servers still work.
  vi.useFakeTimers({ toFake: ["Date"] });
  ({ ctx, app } = await openShop(trackers, { connected: [], isOn: false }));
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Counts from the faked present, so jumps add up, and a negative number sets the clock back.
 */
const jump = (minutes: number) => void vi.setSystemTime(Date.now() + minutes * MINUTE);
const NIGHT = 9 * 60;
const AHEAD = 8 * 60;

/** Creates a card. `check` checks it as the server does every few seconds. */
async function startCard() {
  const cards = [{ title: "Homepage", prompt: "Build it" }];
  const { created } = await app.board.agentCreateCards({ slug, session, cards });
  const cardId = created[0]?.id ?? "";
  const board = await ctx.getBoardManager(slug);
  // Reads the card again each time, because moving it changes the times that the check compares.
  const check = async () => {
    const card = await board.getCard(cardId);
    if (card) await ctx.timeAutoLog.cardSeen(slug, card);
  };
  const minutes = async () => (await app.time.openTime({ slug, cardId })).minutes;
  return { cardId, board, check, minutes };
}

type Check = () => Promise<void>;

/**
 * Steps of one minute stay below the five minutes from which `WorkClock` takes a gap for a jump,
 * so all of this counts as time awake.
 */
async function work(minutes: number, check: Check): Promise<void> {
  for (let left = minutes; left > 0; left--) {
    jump(1);
    await check();
  }
}

/**
 * What happens to the computer's clock after 12 minutes of work, whether another 12 minutes follow, and the minutes
 * that count.
 */
const cases: [string, (check: Check) => Promise<void>, boolean, number][] = [
  ["nine hours of sleep, the work over at once", async () => jump(NIGHT), false, 15],
  ["nine hours of sleep in the middle", async () => jump(NIGHT), true, 25],
  [
    "eight hours ahead for a moment",
    async (check) => {
      // The check sees the card's clock 480 minutes too far on, so what it subtracts has to be
      // given back once the clock is right again.
      jump(AHEAD);
      await check();
      jump(-AHEAD);
    },
    true,
    // This can't be more than the time that has really passed.
    24,
  ],
  [
    "eight hours ahead for a moment, in which nobody looks",
    async () => {
      jump(AHEAD);
      // Follows the clock without reading the card, so the jump ahead and the jump back both
      // happen between two looks at the card.
      await ctx.timeAutoLog.followClock();
      jump(-AHEAD);
    },
    true,
    24,
  ],
  // The jump shows in the next check, which is a minute later here. That minute isn't counted.
  ["set back by eight hours", async () => jump(-AHEAD), true, 23],
];

describe.each(cases)("worked minutes with %s", (_, happens, goesOn, expected) => {
  it.each(["before the next look", "after it"])("on a card that ends %s", async (when) => {
    const { cardId, board, check, minutes } = await startCard();
    await (await ctx.getSessionManager(slug)).create(cardId, "/nowhere", 0);
    await app.board.moveCard({ slug, cardId, toColumnId: "in-progress" });
    // The first look only remembers how far the card's clock has run. Later looks need it to
    // compare with.
    await check();
    await work(12, check);
    await happens(check);
    if (goesOn) await work(12, check);
    // Without this look, a jump at the very end is still in the card's time when the card moves.
    if (when === "after it") await check();
    // An agent's hook moves the card like this, in a process of its own.
    await board.moveCard(cardId, "review");
    // Has to be right before any further check, because the form can be opened straight after the
    // move.
    expect(await minutes()).toBe(expected);
    // A check after the move must not subtract the same jump a second time.
    await check();
    expect(await minutes()).toBe(expected);
  });

  it("in a run that an agent records itself", async () => {
    const { cardId, minutes } = await startCard();
    const check = () => ctx.timeAutoLog.followClock();
    // Gives the clock a reading to measure from before the run starts.
    await check();
    await app.board.agentRunStart({ slug, session, cardId });
    await work(12, check);
    await happens(check);
    if (goesOn) await work(12, check);
    await app.board.agentRunEnd({ slug, session, cardId });
    expect(await minutes()).toBe(expected);
  });
});

it("the maintenance checks the cards whose agents are working", async () => {
  const { cardId, board, minutes } = await startCard();
  const sessions = await ctx.getSessionManager(slug);
  await sessions.create(cardId, "/nowhere", 0);
  await app.board.moveCard({ slug, cardId, toColumnId: "in-progress" });
  await sessions.setState(cardId, "running");
  // No terminal runs in this test, so the agent has to be reported as alive.
  vi.spyOn(ctx.terminalManager, "isAlive").mockReturnValue(true);
  await runMaintenanceTick(ctx, undefined, { longestMs: 60_000 });
  // Four minutes are less than a jump, so they count as work and come out as 5. The night after
  // them has no tick of its own before the card moves.
  jump(4);
  await runMaintenanceTick(ctx, undefined, { longestMs: 60_000 });
  jump(NIGHT);
  await board.moveCard(cardId, "review");
  expect(await minutes()).toBe(5);
});

type Paused = Omit<Awaited<ReturnType<typeof startCard>>, "minutes">;

/**
 * Lets time go by with the computer awake: four minutes a step is still less than a jump. Use
 * multiples of four, because 10 minutes would become 12.
 */
async function pass(minutes: number, check: Check): Promise<void> {
  for (let left = minutes; left > 0; left -= 4) {
    jump(4);
    await check();
  }
}

it.each<[string, (card: Paused) => Promise<void>, number]>([
  [
    "seven hours, though the clock is ahead for a moment",
    async ({ check }) => {
      // There is no jump in these seven hours, so only the paused session can show that nobody
      // worked.
      await pass(7 * 60, check);
      jump(AHEAD);
      await check();
      jump(-AHEAD);
      await check();
    },
    15,
  ],
  [
    "a night, with work before and after the way home",
    async ({ check }) => {
      await pass(60, check);
      jump(60);
      await pass(2 * 60, check);
      jump(NIGHT);
    },
    15,
  ],
  [
    "a night, though somebody takes a hint off the card in the evening",
    async ({ cardId, check }) => {
      await pass(3 * 60, check);
      // Changes the session in the middle of the pause without ending it. Neither the three hours
      // before nor the nine after may count.
      await (await ctx.getSessionManager(slug)).dismissContextWarning(cardId, 1);
      await pass(NIGHT, check);
    },
    15,
  ],
  [
    "a night in the backlog, but no hour by hand after it",
    async ({ cardId, check }) => {
      await app.board.moveCard({ slug, cardId, toColumnId: "backlog" });
      jump(NIGHT);
      // Moving the card back by hand starts work again, although the session is still paused. The
      // hour that follows counts: 12 + 60 = 72, which comes out as 75.
      await app.board.moveCard({ slug, cardId, toColumnId: "in-progress" });
      await pass(60, check);
    },
    75,
  ],
  [
    "a night after somebody continued finished work by hand",
    async ({ cardId, check }) => {
      await app.board.moveCard({ slug, cardId, toColumnId: "review" });
      await (await ctx.getSessionManager(slug)).setState(cardId, "review");
      jump(60);
      await app.board.moveCard({ slug, cardId, toColumnId: "in-progress" });
      // Unlike in the case above, nothing after the move back counts, so the 12 minutes before the
      // pause still give 15.
      await pass(NIGHT, check);
    },
    15,
  ],
])("doesn't count a pause of %s", async (_, happens, expected) => {
  const { minutes, ...card } = await startCard();
  const { cardId, check } = card;
  const sessions = await ctx.getSessionManager(slug);
  await sessions.create(cardId, "/nowhere", 0);
  await app.board.moveCard({ slug, cardId, toColumnId: "in-progress" });
  await check();
  await work(12, check);
  // The 12 minutes are checked before the pause begins, so they count in every case.
  await sessions.setState(cardId, "paused");
  await happens(card);
  expect(await minutes()).toBe(expected);
});
