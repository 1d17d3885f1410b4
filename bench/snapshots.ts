/*
 * Measures snapshots of a folder with 50,000 files in two ways: the time of the first snapshot
 * next to plain git, and the longest stop of the event loop while a turn is recorded. `withFolder`
 * builds the folder and removes its place when the work is over, even after an error. Both
 * measurements run in this process, so no server is involved.
 */
import { appendFileSync, mkdirSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as pause } from "node:timers/promises";
import { SnapshotStore } from "../server/focus/snapshots/snapshot-store.js";
import { TurnLog } from "../server/focus/snapshots/turn-log.js";
import { WatcherPool } from "../server/focus/watch/watcher-pool.js";
import { openPlace, type Place } from "../test/bench/place.js";
import { type Measured, type Row, sideBySide } from "./measure.js";
import { run } from "./site.js";

const FILES = 50_000;

/** A place with a working folder of many files, for as long as the work takes. */
async function withFolder(work: (folder: string, place: Place) => Promise<Measured>): Promise<Measured> {
  const place = openPlace({ apply: true });
  try {
    const folder = join(place.home, "work");
    // Puts 100 files into each of 500 folders: file 250 goes to "part-2". A folder is created with
    // its first file, at 0, 100, 200 and so on, and the first one also creates the working folder.
    for (let at = 0; at < FILES; at++) {
      const part = join(folder, `part-${Math.floor(at / 100)}`);
      if (at % 100 === 0) mkdirSync(part, { recursive: true });
      writeFileSync(join(part, `file-${at}.txt`), `This is file ${at}.\n`);
    }
    // The `await` matters: without it, `finally` would close the place while the work is still
    // running.
    return await work(folder, place);
  } finally {
    await place.close();
  }
}

/**
 * A failed capture is reported in its result. Throwing here keeps it from passing as a quick
 * success.
 */
async function record(store: SnapshotStore): Promise<void> {
  const result = await store.capture("session");
  if (!result.ok) throw new Error(result.reason);
}

const firstSnapshot = () =>
  withFolder((folder, place) => {
    const repository = join(place.root, "bare.git");
    // Creates a new store for each use, so that nothing an earlier one holds in memory can shorten
    // a first snapshot.
    const store = () => new SnapshotStore(join(place.root, "snapshots"), folder);
    return sideBySide(
      5,
      async () => {
        // Removed before the clock starts, so that each round fills a new repository and the
        // removal doesn't count.
        await rm(repository, { recursive: true, force: true });
        const start = performance.now();
        await run("git", ["init", "--quiet", "--bare", repository]);
        await run("git", ["--git-dir", repository, "--work-tree", folder, "add", "--all"]);
        return performance.now() - start;
      },
      async () => {
        await store().remove();
        const start = performance.now();
        await record(store());
        return performance.now() - start;
      },
    );
  });

/** In this process, which has nothing else to do meanwhile. */
async function longestStop(work: () => Promise<unknown>): Promise<number> {
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  await work();
  // A stop is noted when it is over.
  await pause(10);
  delays.disable();
  // The histogram counts in nanoseconds, so 12,000,000 becomes 12 ms.
  return delays.max / 1e6;
}

const stopOfTurn = () =>
  withFolder(async (folder, place) => {
    // An idle second shows what the timer itself reports on this machine without any work.
    const bare = await longestStop(() => pause(1_000));
    const watchers = new WatcherPool();
    const store = new SnapshotStore(join(place.root, "snapshots"), folder);
    const ours = await longestStop(async () => {
      watchers.acquire(folder, () => undefined);
      // The turn may begin only when the watcher is ready, so starting to watch is part of what is
      // measured.
      await watchers.whenReady(folder);
      await record(store);
      const log = new TurnLog(store);
      const turn = await log.begin({ kind: "turn" });
      // Changes the first file in each of the first 100 folders: 3 gives "part-3/file-300.txt".
      // The path relies on the 100 files per folder that `withFolder` creates.
      for (let at = 0; at < 100; at++)
        appendFileSync(join(folder, `part-${at}/file-${at * 100}.txt`), "More.\n");
      await log.end(turn);
    });
    // Closed before `withFolder` takes the folder away, and after the measurement, so that closing
    // adds no stop to it.
    await watchers.closeAll();
    return { bare, ours };
  });

export const snapshotRows: Row[] = [
  {
    path: `first snapshot, ${FILES} files`,
    tool: "git add -A into a new repository",
    unit: "ms",
    aim: { times: 1.2 },
    measure: firstSnapshot,
  },
  {
    path: `longest stop: watching, one turn, ${FILES} files`,
    tool: "a process without work",
    unit: "ms",
    aim: { atMost: 50 },
    measure: stopOfTurn,
  },
];
