/*
 * Runs TurnLog against two kinds of store and checks the turns it lists and the snapshots it asks
 * for. Stores from openFolder work on a folder whose files the tests change, which shows what
 * reaches the log's file and what a second TurnLog reads back. The in-memory store reports no
 * current store, so the log keeps its turns in the object alone, and the recorded calls reveal the
 * order of captures and deletions.
 */
import { readFile, writeFile } from "node:fs/promises";
import { describe, expect, it } from "vitest";
import { openFolder, write } from "./folder.fixture.js";
import { refOf } from "./refs.js";
import { TurnLog } from "./turn-log.js";

/**
 * Taken from the constructor because turn-log.ts doesn't export the type of its store.
 */
type Store = ConstructorParameters<typeof TurnLog>[0];

/** A store that only remembers the calls to record and to delete snapshots. */
function memoryStore(dir = "/nowhere", isFailing = (_: string) => false) {
  const calls: string[] = [];
  const store: Store = {
    dir,
    // False for the default folder, so TurnLog neither reads nor writes a file there.
    current: async () => dir !== "/nowhere",
    async capture(specs) {
      // TurnLog passes a list when a turn begins and a single spec when it ends; both become one
      // entry in `calls`.
      const refs = [specs].flat().map(refOf);
      calls.push(refs.join(" "));
      return refs.some(isFailing) ? { ok: false, reason: "snapshot add timed out" } : { ok: true };
    },
    changedBetween: async () => [{ status: "M", path: "a" }],
    drop: async (specs) => void calls.push(`drop ${specs.map(refOf).join(" ")}`),
  };
  return { store, calls };
}

describe("a turn", () => {
  it("has its snapshots, its prompt and its files, even after a restart", async () => {
    const { folder, store } = await openFolder({ a: "1" });
    let now = Date.parse("2026-03-10T09:00:00.000Z");
    // Each reading of the clock is a millisecond later: begin gets .000 and the first end .001.
    const log = new TurnLog(store, () => now++);
    expect(await log.begin({ kind: "turn" })).toBe(1);
    await write(folder, { a: "2", b: "1" });
    await log.setPrompt(1, "Change a");
    await log.end(1);
    // Ending a turn twice must change nothing, so endedAt stays at .001 although this call reads
    // .002.
    await log.end(1);
    expect(await log.begin({ kind: "restore", restoredTo: { turn: 1, at: "start" } })).toBe(2);

    // A new object has no turns in memory, so it must read them from the file. Turn 2 is still
    // open there, and closeOpen ends it.
    const afterRestart = new TurnLog(store);
    await afterRestart.closeOpen();
    const turns = await afterRestart.list();
    expect(turns).toEqual([
      {
        n: 1,
        kind: "turn",
        startedAt: "2026-03-10T09:00:00.000Z",
        endedAt: "2026-03-10T09:00:00.001Z",
        prompt: "Change a",
        start: true,
        end: true,
        files: [
          { status: "M", path: "a" },
          { status: "A", path: "b" },
        ],
      },
      expect.objectContaining({ n: 2, kind: "restore", prompt: null, end: true, files: [] }),
    ]);
    expect(turns[1]).toMatchObject({ restoredTo: { turn: 1, at: "start" }, endedAt: expect.any(String) });
  });

  it("keeps its position and its prompt if it ends before its start has been recorded", async () => {
    const { store, calls } = memoryStore();
    const log = new TurnLog(store);
    // Nothing is awaited between the calls, so setPrompt and end receive the promise from begin
    // instead of a number.
    await Promise.all(
      ["One", "Two", "Three"].flatMap((prompt) => {
        const turn = log.begin({ kind: "turn" });
        return [log.setPrompt(turn, prompt), log.end(turn)];
      }),
    );
    expect((await log.list()).map(({ n, prompt, end }) => [n, prompt, end])).toEqual([
      [1, "One", true],
      [2, "Two", true],
      [3, "Three", true],
    ]);
    // Each end is captured before the next start; otherwise a turn's end snapshot could include
    // changes of the turn after it.
    expect(calls).toEqual(
      [1, 2, 3].flatMap((n) => [`refs/turns/${n}/start refs/snap/turn`, `refs/turns/${n}/end`]),
    );
  });

  it("has no list of files if its start wasn't recorded", async () => {
    const { store } = memoryStore("/nowhere", (ref) => ref.endsWith("/start"));
    const log = new TurnLog(store);
    await log.end(log.begin({ kind: "turn" }));
    // The store would report a change to "a", but without a start there is nothing to compare, so
    // the list is null and not empty.
    expect(await log.list()).toMatchObject([{ start: false, end: true, files: null }]);
  });
});

describe("the turn log", () => {
  it("keeps a hundred turns, and reuses the number of a discarded one", async () => {
    const { store, calls } = memoryStore();
    const log = new TurnLog(store);
    // One more than the log keeps, so the last begin drops turn 1 with both of its snapshots.
    for (let n = 1; n <= 101; n++) await log.begin({ kind: "turn" });
    expect(calls.filter((call) => call.startsWith("drop"))).toEqual([
      "drop refs/turns/1/start refs/turns/1/end",
    ]);
    await log.discard(101);
    // The turn is already gone, so this call finds no entry and deletes nothing.
    await log.discard(101);
    // The length is read before the new turn begins: turns 2 to 100 make 99, and the next number
    // is 100 + 1.
    expect([(await log.list()).length, await log.begin({ kind: "turn" })]).toEqual([99, 101]);
  });

  it("stays consistent if two objects use it, because a session can return to a folder where its agent is still running", async () => {
    const { store } = await openFolder({ a: "1" });
    const [first, second] = [new TurnLog(store), new TurnLog(store)];
    await first.begin({ kind: "turn" });
    expect(await second.list()).toHaveLength(1);
    await first.begin({ kind: "turn" });
    // The second log has cached one turn, so it only arrives at 3 if it notices the changed file
    // and reads it again.
    expect(await second.begin({ kind: "turn" })).toBe(3);
    expect(await first.list()).toHaveLength(3);
  });

  it.each([
    ["no file", null, []],
    ["turns without a right number", '{"version":1,"turns":[{"n":0},{"n":2.5},{"n":3}]}', [3]],
    ["no list", '{"turns":{}}', []],
    ["no JSON", '{"turns":[{"n":3', []],
  ])("reads %s", async (_, text, expected) => {
    const { store } = await openFolder();
    // The log ignores its file while the store isn't current, so a snapshot comes first.
    await store.capture("session");
    const log = new TurnLog(store);
    if (text) await writeFile(log.file, text);
    expect((await log.list()).map(({ n }) => n)).toEqual(expected);
    // Numbering continues after the last valid turn, here 3 + 1 = 4, or starts at 1 if none was
    // read.
    expect(await log.begin({ kind: "turn" })).toBe((expected[0] ?? 0) + 1);
    // The damaged file is kept, so that the user can repair it.
    if (text && expected.length === 0) expect(await readFile(`${log.file}.damaged`, "utf8")).toBe(text);
  });
});
