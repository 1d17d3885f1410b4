/*
 * Runs the lock against real sockets, with a fresh folder per test in place of the user's runtime
 * folder. All starts happen in this one process, so a second start is just a second call, and null
 * means that the holder answered.
 */
import { mkdirSync, mkdtempSync, readdirSync, symlinkSync } from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { expect, it } from "vitest";
import { fileSandbox } from "../../test/bench/index.js";
import { takeInstanceLock } from "./instance-lock.js";

const newFolder = () => mkdtempSync(join(fileSandbox().tmpDir, "l-"));

it("lets one instance run per data directory, and tells it about the next start", async () => {
  const folder = newFolder();
  let starts = 0;
  const lock = await takeInstanceLock("/data", () => starts++, folder);
  expect(await takeInstanceLock("/data", () => undefined, folder)).toBeNull();
  // The holder calls back in the same handler that sends its answer, so the count is already 1
  // when the second call returns.
  expect(starts).toBe(1);
  const other = await takeInstanceLock("/other", () => undefined, folder);
  expect(other).not.toBeNull();
  await lock?.release();
  const next = await takeInstanceLock("/data", () => undefined, folder);
  expect(next).not.toBeNull();
  await Promise.all([next?.release(), other?.release()]);
});

it("recognizes a data directory by all its names, even before it exists", async () => {
  const folder = newFolder();
  const root = newFolder();
  symlinkSync(root, join(folder, "home"));
  // "data" doesn't exist yet, so only its parent's link is resolved and the name is appended. The
  // result must equal the real path found below.
  const lock = await takeInstanceLock(join(folder, "home", "data"), () => undefined, folder);
  mkdirSync(join(root, "data"));
  symlinkSync(join(root, "data"), join(root, "link"));
  for (const name of ["data", "link"])
    expect(await takeInstanceLock(join(root, name), () => undefined, folder)).toBeNull();
  await lock?.release();
});

it("replaces an instance that has crashed", async () => {
  const folder = newFolder();
  const first = await takeInstanceLock("/data", () => undefined, folder);
  const [socket = ""] = readdirSync(folder);
  await first?.release();
  // The socket of a process that is gone remains as a file, but nobody answers there.
  const dead = createServer().listen(join(folder, "dead"));
  await new Promise((resolve) => dead.once("listening", resolve));
  const { linkSync } = await import("node:fs");
  // The hard link gives the socket a second name, which stays when closing the server removes the
  // first.
  linkSync(join(folder, "dead"), join(folder, socket));
  dead.close();
  const lock = await takeInstanceLock("/data", () => undefined, folder);
  expect(lock).not.toBeNull();
  await lock?.release();
});

it("lets only one of several simultaneous starts run", async () => {
  const folder = newFolder();
  const start = () => takeInstanceLock("/data", () => undefined, folder);
  // The calls take turns at the file lock, so the later two find the first one's socket answering.
  const locks = await Promise.all([start(), start(), start()]);
  const held = locks.filter((lock) => lock !== null);
  expect(held).toHaveLength(1);
  await held[0]?.release();
});
