/*
 * Runs the usage store with a clock, token, service and storage that the tests control through
 * `world`. A test changes `world` between refreshes, then checks how often the service was asked,
 * what was logged and saved, and what `get` returns.
 */
import { expect, it } from "vitest";
import { createUsageStore } from "./usage-store.js";

const START = Date.parse("2030-01-01T00:00:00Z");
const MINUTE = 60_000;
const body = { five_hour: { utilization: 40, resets_at: "2030-01-01T00:02:00Z" } };

/** Opens a store whose clock and service the test controls. */
function open({ stored = null, token = "t" }: { stored?: unknown; token?: string | null } = {}) {
  const world = {
    now: START,
    token,
    // Makes a new response for each request, because the body of a response can be read only once.
    reply: (): Response | Promise<Response> => Response.json(body),
    asked: 0,
    logged: [] as string[],
    saved: [] as { nextAttemptAt: number }[],
  };
  // The functions read `world` at each call, so a change takes effect on a store that is already
  // open.
  const store = createUsageStore({
    now: () => world.now,
    readToken: async () => world.token,
    fetchImpl: async () => {
      world.asked++;
      return world.reply();
    },
    log: (message) => void world.logged.push(message),
    load: async () => stored,
    save: async (state) => void world.saved.push(state),
  });
  return { world, store };
}

it("sends one request for several callers, and the next one after five minutes", async () => {
  const { world, store } = open();
  expect(store.get()).toBeNull();
  // The second call comes while the first is under way and joins it, so the service is asked once.
  await Promise.all([store.refresh(), store.refresh()]);
  expect(store.get()).toMatchObject({ rows: [{ utilization: 40 }], fetchedAt: "2030-01-01T00:00:00.000Z" });
  // One millisecond before the next request is due, a refresh neither asks nor saves.
  world.now += 5 * MINUTE - 1;
  await store.refresh();
  expect([world.asked, world.saved.length]).toEqual([1, 1]);
  // The limit has been reset in the meantime.
  expect(store.get()?.rows[0]).toMatchObject({ utilization: 0, resetsAt: null });
  world.now += 1;
  await store.refresh();
  expect(world.asked).toBe(2);
});

/**
 * Returns a function, so that each use gets a response of its own.
 */
const refused = (status: number, wait?: string) => () =>
  new Response(null, { status, headers: wait ? { "retry-after": wait } : {} });

// Each case has a reply, the seconds until the next attempt, and the logged message. A wait of
// 7200 seconds is cut to an hour, and a 429 that names no wait gets 300 seconds.
it.each([
  [refused(429, "120"), 120, "usage endpoint rate-limited this token; next try in 120s"],
  [refused(429, "7200"), 3600, "usage endpoint rate-limited this token; next try in 3600s"],
  [refused(429), 300, "usage endpoint rate-limited this token; next try in 300s"],
  [refused(401), 300, "usage endpoint refused the token (HTTP 401); waiting for the CLI to refresh it"],
  [refused(500), 60, "usage endpoint returned HTTP 500"],
  [() => new Response("<html>"), 60, "usage endpoint answered with an unrecognized body"],
  [() => Promise.reject(new Error("offline")), 60, "usage request failed: offline"],
])("waits after a failure (%#), and keeps what it has", async (reply, seconds, message) => {
  const { world, store } = open();
  await store.refresh();
  // The first refresh succeeded, so the second sends no request until five minutes have passed.
  world.now += 5 * MINUTE;
  world.reply = reply;
  await store.refresh();
  expect(world.saved.at(-1)?.nextAttemptAt).toBe(world.now + seconds * 1000);
  expect(world.logged).toEqual([message]);
  expect(store.get()).not.toBeNull();
});

it("logs a lasting failure once, and again after a success", async () => {
  const { world, store } = open();
  const offline = () => Promise.reject(new Error("offline"));
  // The first failure is logged, the second is of the same kind and isn't, and the success in
  // between makes the fourth refresh log again. Five minutes are enough for each attempt to be
  // due.
  for (const reply of [offline, offline, () => Response.json(body), offline]) {
    world.reply = reply;
    world.now += 5 * MINUTE;
    await store.refresh();
  }
  expect(world.logged).toHaveLength(2);
});

it("hides the gauges of an account that is signed out", async () => {
  const { world, store } = open();
  await store.refresh();
  world.now += 5 * MINUTE;
  world.token = null;
  await store.refresh();
  // The service was asked only by the first refresh, because the second one stops at the missing
  // token.
  expect([store.get(), world.asked, world.logged]).toEqual([
    null,
    1,
    ["no Claude OAuth token found; usage gauges hidden"],
  ]);
});

it("starts with the stored values, and waits at most an hour", async () => {
  const value = { fiveHour: { utilization: 7 }, fetchedAt: "f" };
  // The stored time is 48 hours ahead, but the store cuts the wait to one hour from its own clock.
  // The value has the earlier form, with limits by name.
  const { world, store } = open({ stored: { value, nextAttemptAt: START + 48 * 60 * MINUTE } });
  await store.refresh();
  expect([world.asked, store.get()?.rows[0]?.utilization]).toEqual([0, 7]);
  world.now += 60 * MINUTE;
  await store.refresh();
  expect(world.asked).toBe(1);
});
