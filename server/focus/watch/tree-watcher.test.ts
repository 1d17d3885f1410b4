/*
 * Makes two thousand seeded random changes in a temporary folder and compares what the watcher
 * reports with what is on disk. `known` is built from reports alone, so it matches `listFolder` in
 * the end only if no change was missed. Each report is also held against the state before it, and
 * contradictions are collected in `impossible`, together with failures of the watcher.
 */
import { lstatSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, it, onTestFinished } from "vitest";
import { TreeWatcher } from "./tree-watcher.js";

/**
 * So few names make random paths collide often, so that files and folders take each other's place.
 */
const NAMES = ["a", "b", "c", "skipped"];

/** Returns random numbers that are the same in every run. */
function numbers(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    // The product stays below 2^53, so the remainder is exact. Seed 7 gives 7 * 48,271 = 337,897
    // first, and `below(4)` then returns 1. A seed of 0 would yield nothing but zeros.
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
}

function listFolder(folder: string, above = ""): [path: string, kind: string][] {
  return readdirSync(join(folder, above), { withFileTypes: true }).flatMap((entry): [string, string][] => {
    if (entry.name === "skipped") return [];
    const path = join(above, entry.name);
    return entry.isDirectory() ? [[path, "folder"], ...listFolder(folder, path)] : [[path, "file"]];
  });
}

it("reports all changes even if there are very many, and no impossible ones", async () => {
  const folder = await mkdtemp(join(tmpdir(), "w-"));
  const known = new Map<string, string>();
  /** The time of each file when it was last reported. */
  const times = new Map<string, number>();
  const impossible: string[] = [];
  const watcher = new TreeWatcher(folder, {
    skips: (name) => name === "skipped",
    batchMs: 5,
    returnMs: 5,
    onFailure: (error) => impossible.push(String(error)),
    onChanges(changes) {
      for (const { change, path } of changes) {
        const was = known.get(path);
        // `add` is also possible where a folder was, since a folder replaced by a file is reported
        // as a single `add`, without `unlinkDir`.
        const isNews = { add: was !== "file", change: was === "file", unlink: was === "file" };
        const isFolderNews = { addDir: was !== "folder", unlinkDir: was === "folder" };
        if (!{ ...isNews, ...isFolderNews }[change]) impossible.push(`${change} ${path}, which was ${was}`);
        if (change.startsWith("unlink")) known.delete(path);
        else known.set(path, change === "addDir" ? "folder" : "file");
        times.set(path, Date.now());
      }
    },
  });
  onTestFinished(() => watcher.close());
  await watcher.start();

  const below = numbers(7);
  const somewhere = () => join(folder, ...Array.from({ length: 1 + below(4) }, () => NAMES[below(4)] ?? ""));
  const actions = [
    () => writeFileSync(somewhere(), "text"),
    () => mkdirSync(somewhere(), { recursive: true }),
    () => renameSync(somewhere(), somewhere()),
    () => rmSync(somewhere(), { recursive: true }),
  ];
  for (let count = 0; count < 2_000; count++) {
    try {
      actions[below(4)]?.();
    } catch {
      // Many of these random changes fail, because the path doesn't exist or is taken.
    }
    // The changes are synchronous, so without these pauses the watcher couldn't run until all of
    // them were made.
    if (count % 10 === 0) await pause(below(2));
  }

  const inOrder = (entries: Iterable<[string, string]>) => [...entries].sort();
  await expect.poll(() => inOrder(known)).toEqual(inOrder(listFolder(folder)));
  expect(impossible).toEqual([]);
  for (const [path, kind] of listFolder(folder)) {
    // An earlier time would mean that the last write was missed. `Date.now()` has no fractions: a
    // file written at 1000.7 may be reported at 1000, hence the rounding down.
    if (kind === "file")
      expect(times.get(path)).toBeGreaterThanOrEqual(Math.floor(lstatSync(join(folder, path)).mtimeMs));
  }
  // Check that every remaining folder is still being watched.
  for (const [path, kind] of listFolder(folder))
    if (kind === "folder") writeFileSync(join(folder, path, "last"), "");
  await expect.poll(() => inOrder(known)).toEqual(inOrder(listFolder(folder)));
});
