/*
 * Tests the file lock within this process, and then with twenty child processes that update one
 * JSON file. Every test gets a fresh folder, so a listing that ends up empty shows that neither a
 * lock nor a claim on one was left behind. The age of a lock is judged by its directory's
 * modification time, so a test can make a lock look abandoned by setting that time back.
 */
import { execFile } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import { build, stop } from "esbuild";
import { beforeEach, describe, expect, it } from "vitest";
import { fileSandbox } from "../../test/bench/index.js";
import { readStateFile, updateJsonFile } from "../store/json-file.js";
import { LockTimeoutError, takeFileLock, withFileLock } from "./file-lock.js";

let folder: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(fileSandbox().root, "lock-"));
  path = join(folder, "state.json");
});

/**
 * Leaves a lock directory that nobody refreshes, as a killed process would. `utimesSync` takes
 * seconds, hence the division.
 */
function leaveLock(ageMs: number): void {
  mkdirSync(`${path}.lock`);
  const time = (Date.now() - ageMs) / 1000;
  utimesSync(`${path}.lock`, time, time);
}

describe("takeFileLock", () => {
  it("lets one holder in at a time, and leaves nothing behind", async () => {
    let inside = 0;
    const seen = await Promise.all(
      Array.from({ length: 10 }, () =>
        withFileLock(path, { staleMs: 5_000, patienceMs: 5_000 }, async () => {
          inside++;
          await sleep(2);
          return inside--;
        }),
      ),
    );
    // `inside--` returns the count before it drops, so a task that was alone reports 1. Two at
    // once would report 2.
    expect(new Set(seen)).toEqual(new Set([1]));
    expect(readdirSync(folder)).toEqual([]);
  });

  it("gives up on a lock that is held, and takes over an abandoned one", async () => {
    leaveLock(0);
    await expect(takeFileLock(path, { staleMs: 5_000, patienceMs: 60 })).rejects.toThrow(LockTimeoutError);
    expect(existsSync(`${path}.lock`)).toBe(true);
    // A process that waits longer than `staleMs` gets an abandoned lock.
    const lock = await takeFileLock(path, { staleMs: 200, patienceMs: 1_000 });
    expect(await lock.isOurs()).toBe(true);
    await lock.release();
    expect(readdirSync(folder)).toEqual([]);
  });

  it("stays with a slow holder, whenever that one checks", async () => {
    const times = { staleMs: 40, patienceMs: 150 };
    const lock = await takeFileLock(path, times);
    // With a `staleMs` above its patience, this one can't take the lock over and times out after
    // about 150 ms, within the 200 ms of checks. Meanwhile the holder refreshes about every 20 ms,
    // so checks can meet a refresh.
    const other = takeFileLock(path, { ...times, staleMs: 2_000 }).catch((error: unknown) => error);
    const answers = new Set<boolean>();
    for (const end = Date.now() + 200; Date.now() < end; ) answers.add(await lock.isOurs());
    expect(answers).toEqual(new Set([true]));
    expect(await other).toBeInstanceOf(LockTimeoutError);
    await lock.release();
    expect(readdirSync(folder)).toEqual([]);
  });

  it("tells a holder that slept that another process took the lock, and leaves that process's lock alone", async () => {
    const sleeper = await takeFileLock(path);
    const longAgo = Date.now() / 1000 - 60;
    // Makes the lock a minute old, well over the default 5 s, before the holder's first refresh
    // after 2.5 s.
    utimesSync(`${path}.lock`, longAgo, longAgo);
    const other = await takeFileLock(path);
    expect([await sleeper.isOurs(), await other.isOurs()]).toEqual([false, true]);
    await sleeper.release();
    expect(await other.isOurs()).toBe(true);
    await other.release();
  });
});

it("lets twenty processes count together, even if some are killed", async () => {
  const program = join(folder, "count.mjs");
  const contents = `
    import { updateJsonFile } from "./server/store/json-file.js";
    const [path, name] = process.argv.slice(2);
    const lock = { staleMs: 1_500, patienceMs: 15_000 };
    for (let i = 1; i <= 20; i++) {
      await updateJsonFile(path, (counts) => ({ ...counts, sum: (counts?.sum ?? 0) + 1, [name]: i }), { lock });
    }
  `;
  const stdin = { contents, resolveDir: process.cwd() };
  await build({ stdin, bundle: true, platform: "node", format: "esm", outfile: program });
  await stop();
  await updateJsonFile(path, () => ({ sum: 0 }));

  const run = promisify(execFile);
  const runs = Array.from({ length: 20 }, (_, index) => {
    const running = run(process.execPath, [program, path, `p${index}`]);
    // Kills processes 0, 5, 10 and 15 after 150 to 450 ms. One that finishes sooner counts as
    // whole, so fewer than four may fail.
    if (index % 5 === 0) setTimeout(() => running.child.kill("SIGKILL"), 150 + 20 * index);
    return running.then(
      () => true,
      () => false,
    );
  });
  const ended = await Promise.all(runs);
  const { value } = await readStateFile<Record<string, number>>(path);
  const { sum, ...counts } = value ?? {};
  // One update writes both the sum and the process's own count, and `i` comes from the loop, not
  // from the file. After a lost update, the sum would lag behind the counts once that process
  // writes again.
  expect(sum).toBe(Object.values(counts).reduce((total, count) => total + count, 0));
  for (const [index, isWhole] of ended.entries()) if (isWhole) expect(counts[`p${index}`]).toBe(20);
  expect(ended.filter((isWhole) => !isWhole).length).toBeLessThanOrEqual(4);
});
