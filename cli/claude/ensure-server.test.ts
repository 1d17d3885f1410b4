/*
 * Checks when `ensureServerRunning` uses a server, waits for one, starts one or gives up. A
 * simulated machine supplies the state at each check and its own clock, so the 30 seconds of
 * waiting take no real time.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { fileSandbox } from "../../test/bench/index.js";
import { ensureServerRunning } from "./ensure-server.js";

/** What each check finds: a healthy server, one that doesn't answer, or none. */
type ServerState = "healthy" | "silent" | "none";

/**
 * Each `findOwner` moves on to the next state, and `probe` reads that same state, so one round of
 * the loop sees one state. The last state repeats. `endsAtLook` is the index of the check from
 * which the started server counts as ended.
 */
function machine(states: ServerState[], { endsAtLook = Number.POSITIVE_INFINITY, logStart = 0 } = {}) {
  let time = 0;
  let at = -1;
  const check = () => states[Math.min(at, states.length - 1)];
  return {
    async findOwner() {
      at += 1;
      return check() === "none" ? null : { port: 4000 };
    },
    probe: async () => (check() === "healthy" ? { version: "1.2.0" } : null),
    start: vi.fn(async (_logPath: string) => ({ hasEnded: () => at >= endsAtLook, logStart })),
    now: () => time,
    sleep: async (ms: number) => {
      time += ms;
    },
  };
}

it.each<[string, ServerState[], { starts: number; isFreshlyBooted: boolean }]>([
  ["uses a server that is there", ["healthy"], { starts: 0, isFreshlyBooted: false }],
  ["waits for one that is starting", ["silent", "silent", "healthy"], { starts: 0, isFreshlyBooted: true }],
  ["starts one", ["none", "none", "silent", "healthy"], { starts: 1, isFreshlyBooted: true }],
  ["starts one behind one that goes", ["silent", "none", "healthy"], { starts: 1, isFreshlyBooted: true }],
])("%s", async (_, states, { starts, isFreshlyBooted }) => {
  const deps = machine(states);
  expect(await ensureServerRunning(deps)).toEqual({ port: 4000, version: "1.2.0", isFreshlyBooted });
  // Two checks in a row may find no server, but only the first of them starts one.
  expect(deps.start).toHaveBeenCalledTimes(starts);
});

const lines = Array.from({ length: 25 }, (_, index) => `line ${index}`);

it.each<[string, ServerState[], object, { ms: number; shown: string[] }]>([
  ["after its time", ["silent"], {}, { ms: 30_000, shown: lines.slice(-20) }],
  [
    "when its own server has ended and there is no other",
    ["none"],
    { endsAtLook: 2, logStart: lines.slice(0, 23).join("\n").length + 1 },
    { ms: 750, shown: lines.slice(-2) },
  ],
])("gives up %s, and shows the end of the log", async (_, states, options, { ms, shown }) => {
  const folder = join(fileSandbox().dataDir, "logs");
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "server.log"), `${lines.join("\n")}\n`);
  const deps = machine(states, options);
  const path = join(folder, "server.log");
  await expect(ensureServerRunning(deps)).rejects.toThrow(
    [`The Plenara server did not become ready. Log: ${path}`, ...shown].join("\n"),
  );
  expect(deps.now()).toBe(ms);
});

it("uses the server of another process if its own was refused", async () => {
  // The started server has ended by the third round, but that round also finds a healthy one,
  // which counts more.
  const deps = machine(["none", "none", "healthy"], { endsAtLook: 1 });
  expect(await ensureServerRunning(deps)).toMatchObject({ port: 4000 });
});
