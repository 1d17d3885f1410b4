/*
 * Runs the functions for state files against real files, because modes, links, inodes and the
 * temporary file are part of what they promise. The tests share `folder` and `path`, which are new
 * before each test. Most of them write through the functions, then look at the disk directly, so
 * that a mistake in reading can't hide one in writing.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { open } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { fileSandbox } from "../../test/bench/index.js";
import {
  readJsonFile,
  readStateFile,
  tightenDataDir,
  UNCHANGED,
  updateJsonFile,
  writeJsonFile,
} from "./json-file.js";

let folder: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(fileSandbox().root, "json-"));
  // Neither `a` nor `b` exists yet. A test that puts something at `path` itself has to create them
  // first.
  path = join(folder, "a", "b", "state.json");
});

const text = () => readFileSync(path, "utf8");
const modeOf = (name: string) => (statSync(name).mode & 0o777).toString(8);
/**
 * The message begins with the whole path, which differs in each test, so only its end is compared.
 */
const DAMAGED = /state\.json exists but could not be read; refusing to overwrite it\.$/;

describe("writeJsonFile", () => {
  it("creates private folders and a private file, and leaves nothing else behind", async () => {
    await writeJsonFile(path, { a: 1 });
    expect(text()).toBe('{\n  "a": 1\n}\n');
    expect([modeOf(join(folder, "a")), modeOf(join(path, "..")), modeOf(path)]).toEqual([
      "700",
      "700",
      "600",
    ]);
    // A leftover `state.json.tmp` would appear in this list.
    expect(readdirSync(join(path, ".."))).toEqual(["state.json"]);
  });

  it("writes in the order of the calls, and continues after one that failed", async () => {
    // `JSON.stringify` throws on a value that contains itself, so the second write fails while the
    // third is already waiting in the queue.
    const circle: { self?: object } = {};
    circle.self = circle;
    const writes = [{ a: 1 }, circle, { a: 2 }].map((value) => writeJsonFile(path, value));
    const results = await Promise.allSettled(writes);
    expect(results.map(({ status }) => status)).toEqual(["fulfilled", "rejected", "fulfilled"]);
    expect(text()).toContain('"a": 2');
  });

  it("writes to a link's target, and isn't disturbed by what a killed process left", async () => {
    mkdirSync(join(path, ".."), { recursive: true });
    const target = join(folder, "elsewhere.json");
    writeFileSync(target, "{}");
    // If the old temporary file were written over without being emptied, its longer text would
    // remain behind the new `{}`.
    writeFileSync(`${target}.tmp`, "half of something much longer than the new text");
    symlinkSync(target, path);
    await writeJsonFile(path, {});
    expect([readlinkSync(path), text(), existsSync(`${target}.tmp`)]).toEqual([target, "{}\n", false]);
  });
});

describe("updateJsonFile", () => {
  it("loses none of many changes, and writes nothing if nothing changes", async () => {
    // Each change adds to the stored sum. If two of them read the same state, one would be lost
    // and the sum would stay below 50.
    const count = (current: { sum: number } | null) => ({ sum: (current?.sum ?? 0) + 1 });
    await Promise.all(Array.from({ length: 50 }, () => updateJsonFile(path, count)));
    expect((await readStateFile(path)).value).toEqual({ sum: 50 });
    // A replaced file has another inode, and one written in place another time. Nanoseconds are
    // only available with `bigint`.
    const before = statSync(path, { bigint: true });
    await updateJsonFile(path, () => UNCHANGED);
    expect(statSync(path, { bigint: true })).toMatchObject({ ino: before.ino, mtimeNs: before.mtimeNs });
  });

  it("flushes the whole new text to the disk before it replaces the old one", async () => {
    await updateJsonFile(path, () => ({ a: 1 }));
    // Any open handle leads to the prototype that all handles share, so the spy also sees those
    // that the write opens itself.
    const handle = await open(path);
    const flush = vi.spyOn(Object.getPrototypeOf(handle), "datasync");
    await handle.close();
    const seen: string[] = [];
    flush.mockImplementation(async () => void seen.push(text(), readFileSync(`${path}.tmp`, "utf8")));
    await updateJsonFile(path, () => ({ a: 2 }));
    await writeJsonFile(path, { a: 3 }, { flush: false });
    flush.mockRestore();
    // One flush adds two entries: the old text at `path`, then the new one in the temporary file.
    // The write with `flush: false` adds none, otherwise there would be four.
    expect(seen.map((each) => JSON.parse(each))).toEqual([{ a: 1 }, { a: 2 }]);
  });

  it("doesn't recreate a removed folder", async () => {
    const change = updateJsonFile(path, () => ({}), { createFolder: false });
    await expect(change).rejects.toMatchObject({ code: "ENOENT" });
    expect(readdirSync(folder)).toEqual([]);
  });

  // Five bytes leave only the opening brace, the line break, two spaces and a quote, which can't
  // be parsed. `null` can be parsed, but isn't an object.
  it.each([
    ["cut in half", () => truncateSync(path, 5)],
    ["emptied", () => truncateSync(path, 0)],
    ["without an object", () => writeFileSync(path, "null")],
  ])("neither uses nor changes a file that is %s", async (_, damage) => {
    await writeJsonFile(path, { cards: ["ä"] });
    damage();
    const before = text();
    await expect(readStateFile(path)).rejects.toThrow(DAMAGED);
    await expect(updateJsonFile(path, () => ({}))).rejects.toThrow(DAMAGED);
    expect([text(), await readJsonFile(path)]).toEqual([before, null]);
  });

  it("treats only a missing file as empty", async () => {
    expect(await readStateFile(path)).toEqual({ value: null, signature: null });
    // A folder at `path` can't be read as a file, but it isn't missing either, so it must not give
    // a null value.
    mkdirSync(path, { recursive: true });
    await expect(readStateFile(path)).rejects.toThrow(DAMAGED);
  });
});

it("tightenDataDir makes the directory and its own files private, and changes only those that aren't", async () => {
  const { dataDir } = fileSandbox();
  writeFileSync(join(dataDir, "open.json"), "", { mode: 0o644 });
  writeFileSync(join(dataDir, "private.json"), "", { mode: 0o600 });
  mkdirSync(join(dataDir, "below"));
  writeFileSync(join(dataDir, "below", "open.json"), "", { mode: 0o644 });
  // Setting a mode changes this time even if the mode stays the same, so an equal time shows that
  // the file was skipped.
  const before = statSync(join(dataDir, "private.json"), { bigint: true }).ctimeNs;
  await tightenDataDir();
  // The empty name stands for the data directory itself. The file in `below` keeps 644, because
  // only direct entries are changed.
  expect(["", "open.json", "below/open.json"].map((name) => modeOf(join(dataDir, name)))).toEqual([
    "700",
    "600",
    "644",
  ]);
  expect(statSync(join(dataDir, "private.json"), { bigint: true }).ctimeNs).toBe(before);
});
