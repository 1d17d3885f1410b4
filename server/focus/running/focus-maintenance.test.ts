/*
 * Checks how the upkeep of sessions treats time entries and linked cards, using a real session
 * store with a made-up session state, terminal and card service. `openMaintenance` returns a `now`
 * object, which the tests change between calls to act out an agent that rests, ends or is
 * restarted. The upkeep is called by hand at chosen times.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { openSandbox } from "../../../test/bench/index.js";
import { TrackedCards } from "../manager/tracked-cards.js";
import { FocusSessionStore } from "../store/focus-session-store.js";
import { FocusMaintenance } from "./focus-maintenance.js";

type State = "running" | "over" | "changing";

async function openMaintenance(state: State) {
  openSandbox({ apply: true });
  const store = new FocusSessionStore();
  const { id } = await store.createFrom("", { cardLink: { projectSlug: "site", cardId: "c1" } });
  await store.openTimeEntry(id);
  // The functions passed on below read this object at each call. Tests must change its fields, as
  // replacing the object would have no effect.
  const now: { state: State; isClosing: boolean; isWorking: boolean; firstLooks: State[] } = {
    ...{ state, isClosing: false, isWorking: true, firstLooks: [] },
  };
  const putBack: string[] = [];
  const cards = new TrackedCards({
    get: async () => null,
    take: async () => undefined,
    follow: async () => undefined,
    putBack: async (_, { cardId }) => void putBack.push(cardId),
  });
  // Each look at the state uses up one entry of `firstLooks`, then `state` applies. That lets the
  // state change in the middle of a single sweep.
  const maintenance = new FocusMaintenance(
    { store, cards, isClosing: () => now.isClosing, terminal: { isWorking: () => now.isWorking } },
    () => now.firstLooks.shift() ?? now.state,
  );
  const read = async () => store.get(id);
  return { maintenance, now, putBack, read };
}

it("extends the time of a running session every half minute, and closes that of an ended one", async () => {
  const { maintenance, now, read } = await openMaintenance("running");
  // Only the date is faked. Real timers keep running for whatever waits on them.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const startedAt = Date.now();
  const endAt = async (time: number) => {
    vi.setSystemTime(startedAt + time);
    await maintenance.refreshTimeEntries();
    return (await read())?.timeEntries.at(-1)?.end;
  };
  const first = await endAt(0);
  expect(first).toEqual(expect.any(String));
  expect(await endAt(29_999)).toBe(first);
  expect(await endAt(30_000)).not.toBe(first);

  // The agent is idle while the user reads.
  const resting = (await read())?.timeEntries.at(-1)?.end;
  now.isWorking = false;
  expect(await endAt(60_000)).toBe(resting);
  await maintenance.noteUser((await read())?.id ?? "");
  expect((await read())?.timeEntries.at(-1)?.end).not.toBe(resting);
  now.isWorking = true;

  const last = (await read())?.timeEntries.at(-1)?.end;
  // The computer's clock was ahead and has been corrected.
  expect(await endAt(-3_600_000)).not.toBe(last);
  // A session hasn't ended if its agent is being started, or if it only lost its terminal because the server is
  // stopping.
  for (const busy of [{ state: "changing" as const }, { state: "over" as const, isClosing: true }]) {
    Object.assign(now, busy);
    await maintenance.refreshTimeEntries();
    expect((await read())?.activeTimeEntryId).toEqual(expect.any(String));
  }
  // The state is still `over` from the loop's last round, so from here on the session counts as
  // ended.
  Object.assign(now, { isClosing: false });
  const end = (await read())?.timeEntries[0]?.end;
  await endAt(90_000);
  // The entry is closed with the end it already had. The time until the end was noticed isn't
  // added.
  expect((await read())?.timeEntries[0]?.end).toBe(end);
  expect((await read())?.activeTimeEntryId).toBeNull();
});

it("moves the card of an ended session back, unless the session has been restarted in the meantime", async () => {
  const { maintenance, now, putBack } = await openMaintenance("over");
  // The session is started after the first check.
  now.firstLooks = ["over", "running"];
  await maintenance.sweepTrackedCards(0);
  // Both looks must be used up before the next sweep, or they would distort it.
  await vi.waitFor(() => expect(now.firstLooks).toEqual([]));
  // The state is `over` again, but this is a millisecond too early for another sweep, so the card
  // stays.
  await maintenance.sweepTrackedCards(29_999);
  expect(putBack).toEqual([]);
  await maintenance.sweepTrackedCards(30_000);
  await vi.waitFor(() => expect(putBack).toEqual(["c1"]));
});
