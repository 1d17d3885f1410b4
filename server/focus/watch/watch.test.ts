/*
 * Runs a `FolderWatcher` on a real repository, then a `WatcherPool` with a fake watcher and fake
 * timers. The folder tests share `events`, which the listener fills and `seen` turns into short
 * strings such as "add src/c.txt". Reports arrive some time after a change, so these tests poll
 * for them.
 */
import { mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import type { FocusWatchEvent } from "../../../common/focus/live-events.js";
import { git, makeRepo, openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { FolderWatcher } from "./folder-watcher.js";
import { WatcherPool } from "./watcher-pool.js";

let sandbox: Sandbox;
let folder: string;
let events: FocusWatchEvent[];
beforeEach(async () => {
  sandbox = openSandbox({ apply: true });
  folder = await makeRepo({ sandbox, files: { "a.txt": "a", "src/b.txt": "b", ".gitignore": "*.log\n" } });
  events = [];
});

/**
 * Not part of `beforeEach`, so that a test can prepare the folder before watching starts.
 */
async function open(): Promise<void> {
  const watcher = new FolderWatcher(folder, (event) => events.push(event), { batchMs: 20 });
  onTestFinished(() => watcher.close());
  await watcher.start();
}

const at = (path: string) => join(folder, path);
/**
 * Leaves out `watch` and `git` events, which have no path to compare.
 */
const seen = () => events.flatMap((event) => (event.kind === "fs" ? [`${event.change} ${event.path}`] : []));

describe("a watched folder", () => {
  it("reports files in folders that were just created, renamed or replaced", async () => {
    await open();
    expect(events).toEqual([{ kind: "watch", mode: "ok" }]);
    mkdirSync(at("new/deep/er"), { recursive: true });
    // Written right after its folders, so the file may exist before the new folders are being
    // watched.
    writeFileSync(at("new/deep/er/f.txt"), "1");
    await expect.poll(seen).toContain("add new/deep/er/f.txt");
    renameSync(at("new"), at("other"));
    await expect.poll(seen).toContain("add other/deep/er/f.txt");
    // Not polled: the old path must be reported as gone by the time the new one is seen.
    expect(seen()).toContain("unlink new/deep/er/f.txt");
    rmSync(at("src"), { recursive: true });
    mkdirSync(at("src"));
    await expect.poll(seen).toContain("unlink src/b.txt");
    // Earlier reports must not satisfy the next check. The listener reads the variable on each
    // call, so it fills the new array.
    events = [];
    writeFileSync(at("other/deep/er/f.txt"), "2");
    writeFileSync(at("src/c.txt"), "");
    await expect.poll(seen).toEqual(expect.arrayContaining(["change other/deep/er/f.txt", "add src/c.txt"]));
  });

  it("doesn't report ignored or partly written files, or those in folders like node_modules", async () => {
    // Created before watching starts, so that the link itself isn't reported. The file "elsewhere"
    // is later written into its target and would show up if links were followed.
    symlinkSync(sandbox.root, at("outside"));
    await open();
    mkdirSync(at("node_modules/x"), { recursive: true });
    const saving = ".a.txt.voxbury-0123456789ab.tmp";
    for (const path of ["node_modules/x/y", "x.log", saving, "last.txt"]) writeFileSync(at(path), "");
    writeFileSync(join(sandbox.root, "elsewhere"), "");
    // The list must match exactly, so a report of another path before "last.txt" would keep it
    // from ever matching.
    await expect.poll(seen).toEqual(["add last.txt"]);
  });

  it("reports a commit only a few times", async () => {
    await open();
    const moves = () => events.filter(({ kind }) => kind === "git").length;
    // Adds activity in `.git` on top of what the commit causes.
    writeFileSync(join(folder, ".git", "index.lock"), "");
    rmSync(join(folder, ".git", "index.lock"));
    await git(folder, "commit", "-q", "--allow-empty", "-m", "x");
    await expect.poll(moves).toBeGreaterThan(0);
    expect(moves()).toBeLessThan(4);
  });
});

it("shares one watcher between all listeners, and keeps it for a while after the last one has left", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const watcher = { start: vi.fn(async () => {}), poll: vi.fn(async () => {}), close: vi.fn(async () => {}) };
  const make = vi.fn((_: string, listener: (event: FocusWatchEvent) => void) => {
    watcher.start.mockImplementation(async () => listener({ kind: "watch", mode: "ok" }));
    return watcher;
  });
  const pool = new WatcherPool(30_000, make);
  const leave = [pool.acquire("/a", () => {}), pool.acquire("/a", () => {})];
  // Calls each release twice; the repeated calls must do no harm.
  for (const release of [...leave, ...leave]) release();
  vi.advanceTimersByTime(29_000);
  // Comes 1,000 ms before the grace period ends and must cancel the closing, even though 60,000 ms
  // pass afterwards.
  const last = pool.acquire("/a", () => {});
  vi.advanceTimersByTime(60_000);
  expect([make.mock.calls.length, watcher.close.mock.calls.length]).toEqual([1, 0]);
  last();
  vi.advanceTimersByTime(30_000);
  expect(watcher.close).toHaveBeenCalledTimes(1);
});
