/*
 * Tests the stores of Cowork's items and projects against real files. Each test gets a new data
 * directory, and some read or overwrite the JSON file directly to compare it with what the store
 * returns. Where order or times matter, only the date is faked, so file access and timers run as
 * usual.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { fileSandbox } from "../../../test/bench/index.js";
import { CoworkerProjectStore } from "./coworker-project-store.js";
import { CoworkerStore } from "./coworker-store.js";

let data: string;
let store: CoworkerStore;

beforeEach(() => {
  data = mkdtempSync(join(fileSandbox().root, "data-"));
  store = new CoworkerStore(data);
});
// Some tests fake the date. Without this, the next test would start with their clock.
afterEach(() => void vi.useRealTimers());

/**
 * Must match the path that the stores build from the data directory.
 */
const file = (name = "items.json") => join(data, "coworker", name);
const add = (title: string) => store.create({ type: "chat", title, input: { prompt: title } });

describe("CoworkerStore", () => {
  it("creates an item with only the given fields", async () => {
    expect(await store.list()).toEqual([]);
    const item = await add("One");
    // `toEqual` ignores keys whose value is undefined, so this alone doesn't prove that `links`
    // and `output` are absent. The strict comparison with the file below does.
    expect(item).toEqual({
      id: expect.stringMatching(/^[0-9a-f]{8}$/),
      type: "chat",
      kind: "chat",
      title: "One",
      input: { prompt: "One" },
      status: "working",
      createdAt: item.updatedAt,
      updatedAt: expect.any(String),
    });
    const other = await store.create({
      type: "dev",
      title: "Two",
      input: null,
      status: "ready",
      links: { a: 1 },
    });
    expect(other).toMatchObject({ status: "ready", links: { a: 1 } });
    // The kind isn't stored, because it is determined at each read.
    const stored = [item, other].map(({ kind: _, ...rest }) => rest);
    expect(JSON.parse(readFileSync(file(), "utf8"))).toStrictEqual(stored);
  });

  it("lists the newest first, and of the same time the one added last", async () => {
    // Three items share the time 2,000, so the order of adding decides between them. "first" is
    // added last, but at the time 1,000, so it comes at the end.
    vi.useFakeTimers({ toFake: ["Date"], now: 2_000 });
    await add("second");
    const hidden = await add("third");
    await add("fourth");
    vi.setSystemTime(1_000);
    await add("first");
    // The clock now stands before this item's creation. Archiving it must still leave it between
    // "fourth" and "second".
    await store.update(hidden.id, { archived: true });
    const titles = async (options?: object) => (await store.list(options)).map((item) => item.title);
    expect(await titles()).toEqual(["fourth", "second", "first"]);
    expect(await titles({ includeArchived: true })).toEqual(["fourth", "third", "second", "first"]);
  });

  it("merges a patch into an item, but only at the top level", async () => {
    const { id, createdAt } = await store.create({
      type: "dev",
      title: "One",
      input: {},
      links: { a: 1, b: 2 },
    });
    await store.update(id, { projectId: "p", links: { c: 3 } });
    // The store must ignore `id` and `createdAt` in a patch, whereas an undefined value removes
    // its field.
    const outside = { id: "x", createdAt: "never", projectId: undefined };
    const item = await store.update(id, outside);
    expect(item).toMatchObject({ id, createdAt, links: { c: 3 } });
    expect(item).not.toHaveProperty("projectId");
    expect(await store.get(id)).toStrictEqual(item);
  });

  it("loses no change, even if two extend the same field", async () => {
    const { id } = await add("One");
    // A second store on the same file shows that changes are also safe from each other across
    // instances.
    const other = new CoworkerStore(data);
    await Promise.all([
      ...["a", "b"].map((key) => store.update(id, ({ links }) => ({ links: { ...links, [key]: 1 } }))),
      other.update(id, { pinned: true }),
      other.create({ type: "chat", title: "Two", input: null }),
    ]);
    expect(await store.get(id)).toMatchObject({ links: { a: 1, b: 1 }, pinned: true });
    expect(await store.list()).toHaveLength(2);
  });

  it("removes an item, and refuses an unknown one without writing", async () => {
    const { id } = await add("One");
    await store.remove(id);
    expect([await store.get(id), await store.readAll()]).toEqual([null, []]);
    const before = readFileSync(file(), "utf8");
    // These are functions, so that each change starts only when its own rejection is awaited.
    for (const change of [() => store.update(id, { pinned: true }), () => store.remove(id)]) {
      await expect(change()).rejects.toThrow(`CoworkerItem not found: ${id}`);
    }
    expect(readFileSync(file(), "utf8")).toBe(before);
  });

  // The first text is broken JSON, and the second is valid JSON but not a list. If either counted
  // as an empty list, the next `create` would overwrite the file.
  it.each(["[{", "{}"])("doesn't change a file that contains %s", async (text) => {
    await add("One");
    // Changes the file after the store has written it, so the store must notice this and not
    // answer from what it already knows.
    writeFileSync(file(), text);
    await expect(store.list()).rejects.toThrow(`${file()} exists but could not be read`);
    await expect(add("Two")).rejects.toThrow("refusing to overwrite it.");
    expect(readFileSync(file(), "utf8")).toBe(text);
  });

  it("searches the archive", async () => {
    const { id, updatedAt } = await add("Budget plan");
    await add("Budget");
    const archived = await store.update(id, { archived: true, output: { body: "All figures of the year" } });
    const row = { id, type: "chat", title: "Budget plan", updatedAt: archived.updatedAt };
    // Both changes may fall on the same clock reading, so equal times are allowed.
    expect(archived.updatedAt >= updatedAt).toBe(true);
    expect(await store.listArchived()).toStrictEqual([row]);
    expect(await store.listArchived({ query: "plan" })).toStrictEqual([row]);
    // Case doesn't matter, and each word may match in a different place: "budget" in the title,
    // "figures" in the output. The snippet appears because the title alone doesn't explain the
    // match.
    expect(await store.listArchived({ query: "FIGURES budget" })).toStrictEqual([
      { ...row, snippet: "All figures of the year" },
    ]);
    // One word without a match is enough to exclude an item.
    expect(await store.listArchived({ query: "budget nowhere" })).toEqual([]);
  });
});

describe("CoworkerProjectStore", () => {
  it("keeps archived projects", async () => {
    // With the clock standing still, the update leaves `updatedAt` as it was, so the archived
    // project differs from `first` only in `archived`.
    vi.useFakeTimers({ toFake: ["Date"], now: 1_000 });
    const projects = new CoworkerProjectStore(data);
    const first = await projects.create({ name: "First" });
    const second = await projects.create({ name: "Second" });
    const archived = await projects.update(first.id, { archived: true });
    expect(await projects.list()).toEqual([second, archived]);
    expect(await projects.get(first.id)).toEqual({ ...first, archived: true });
    await expect(projects.update("gone", { name: "x" })).rejects.toThrow("Project not found: gone");
    expect(JSON.parse(readFileSync(file("projects.json"), "utf8"))).toHaveLength(2);
  });
});
