/*
 * Runs the folder store against real files and compares what it stores, not only what its methods
 * return. Before each test, a small tree is built in a new data directory, so no test sees
 * another's changes. Tests name folders by short words, and the helpers turn these into the random
 * ids that the store hands out. The expected strings therefore stay readable although the ids
 * differ on each run.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { fileSandbox } from "../../../test/bench/index.js";
import { getFoldersPath } from "../paths.js";
import { FolderStore } from "./folder-store.js";

/**
 * One instance serves all tests, since the store keeps nothing in memory and reads the file on
 * each call.
 */
const store = new FolderStore();
/**
 * Maps names to the ids from the latest setup. A later setup overwrites the entries with the ids
 * of its own tree.
 */
const ids: Record<string, string> = {};

/** Returns each folder as "name:parent:position", sorted by name. */
async function tree(): Promise<string[]> {
  const folders = await store.list();
  // A dash stands for the top level, and would also appear if a parent's id were missing from the
  // list.
  const nameOf = (id: string | null) => folders.find((folder) => folder.id === id)?.name ?? "-";
  // Sorts the finished strings, so "mid2:" comes before "mid:" because the digit sorts before the
  // colon. Order among siblings shows only in the position numbers.
  return folders.map((folder) => `${folder.name}:${nameOf(folder.parentId)}:${folder.position}`).sort();
}

async function create(name: string, parent?: string): Promise<void> {
  // Without a parent, undefined is passed on, so the store's default of null applies.
  ids[name] = (await store.create(name, parent && id(parent))).id;
}

/**
 * Falls back to the name itself, so "gone" works as an id that no folder has.
 */
function id(name: string): string {
  return ids[name] ?? name;
}

// top contains mid and mid2, and mid contains low. side is next to top.
beforeEach(async () => {
  // Must come before the first create, which already writes to the folders' file.
  process.env.PLENARA_DATA_DIR = mkdtempSync(join(fileSandbox().root, "data-"));
  await create(" top ");
  // The folder was entered with blanks around its name, to test trimming. This gives its id the
  // plain key that the other tests use.
  ids.top = id(" top ");
  await create("side");
  await create("mid", "top");
  await create("mid2", "top");
  await create("low", "mid");
});

describe("FolderStore", () => {
  it("adds a new folder after its siblings", async () => {
    expect(await tree()).toEqual(["low:mid:0", "mid2:top:1", "mid:top:0", "side:-:1", "top:-:0"]);
    expect(await store.get(id("top"))).toMatchObject({
      id: expect.stringMatching(/^[0-9a-f]{16}$/),
      name: "top",
    });
  });

  // The rows contain names instead of ids, because the table is built before any setup has run.
  // The first row gives no position, so low comes after top (0) and side (1) and gets 2. In the
  // others, the folders at the target are renumbered: side takes 0 in mid, and low goes from 0 to
  // 1.
  it.each([
    [
      "to the top level",
      "low",
      null,
      undefined,
      ["low:-:2", "mid2:top:1", "mid:top:0", "side:-:1", "top:-:0"],
    ],
    [
      "to a position among its siblings",
      "mid2",
      "top",
      0,
      ["low:mid:0", "mid2:top:0", "mid:top:1", "side:-:1", "top:-:0"],
    ],
    [
      "into another branch",
      "side",
      "mid",
      0,
      ["low:mid:1", "mid2:top:1", "mid:top:0", "side:mid:0", "top:-:0"],
    ],
  ])("moves a folder %s", async (_, name, parent, position, expected) => {
    const moved = await store.setParent(id(name), parent && id(parent), position);
    expect(await tree()).toEqual(expected);
    expect(await store.get(id(name))).toEqual(moved);
  });

  // Each change is wrapped in a function, so that its ids are looked up during the test, when the
  // setup has filled them in.
  it.each<[string, () => Promise<unknown>, string]>([
    ["an empty name", () => store.create("  "), "Folder name is required"],
    ["an unknown parent", () => store.create("x", "gone"), 'Parent folder "gone" not found'],
    ["a move into itself", () => store.setParent(id("mid"), id("mid")), "Cannot move a folder into itself"],
    [
      "a move below itself",
      () => store.setParent(id("top"), id("low")),
      "Cannot move a folder into one of its own descendants",
    ],
    ["a move of nothing", () => store.setParent("gone", null), 'Folder "gone" not found'],
    ["a move to nowhere", () => store.setParent(id("mid"), "gone"), 'Parent folder "gone" not found'],
    ["a blank new name", () => store.rename(id("mid"), " "), "Folder name is required"],
    ["a new name for nothing", () => store.rename("gone", "x"), 'Folder "gone" not found'],
    [
      "an order with an unknown folder",
      () => store.reorder(null, [id("side"), "gone"]),
      'Folder "gone" not found',
    ],
    [
      "an order with a stranger",
      () => store.reorder(null, [id("side"), id("mid")]),
      "parentId mismatch (expected null)",
    ],
  ])("refuses %s and changes nothing", async (_, change, message) => {
    const before = readFileSync(getFoldersPath(), "utf8");
    await expect(change()).rejects.toThrow(message);
    // Comparing the raw text also catches a changed time or position that a comparison of names
    // would miss.
    expect(readFileSync(getFoldersPath(), "utf8")).toBe(before);
  });

  it("reorders and renames", async () => {
    await store.reorder(null, [id("side"), id("top")]);
    expect(await store.rename(id("side"), " first ")).toMatchObject({ name: "first" });
    expect((await store.list()).filter((folder) => !folder.parentId).map((folder) => folder.name)).toEqual([
      "first",
      "top",
    ]);
  });

  // Children keep their positions when they move up. After both removals, mid2 and side share
  // position 1 at the top level, and low has 0. Removing an unknown folder succeeds and reports
  // null.
  it("moves the folders inside a removed one up by a level", async () => {
    expect(await store.remove(id("mid"))).toEqual({ removedId: id("mid"), reparentedTo: id("top") });
    expect(await store.remove(id("top"))).toEqual({ removedId: id("top"), reparentedTo: null });
    expect(await store.remove("gone")).toEqual({ removedId: "gone", reparentedTo: null });
    expect(await tree()).toEqual(["low:-:0", "mid2:-:1", "side:-:1"]);
  });

  it.each([
    ["low", ["top", "mid", "low"]],
    ["top", ["top"]],
    ["gone", []],
  ])("returns the path to %s", async (name, expected) => {
    expect((await store.breadcrumb(id(name))).map((folder) => folder.name)).toEqual(expected);
    expect(await store.breadcrumb(null)).toEqual([]);
  });

  it("treats a missing file as empty and never overwrites a damaged one", async () => {
    writeFileSync(getFoldersPath(), '{"folders":[{');
    await expect(store.list()).rejects.toThrow("could not be read");
    await expect(store.create("x")).rejects.toThrow("refusing to overwrite it");
    expect(readFileSync(getFoldersPath(), "utf8")).toBe('{"folders":[{');
    // Valid JSON without a list of folders counts as an empty tree, unlike the cut-off text above.
    // The unknown field must survive the next change.
    writeFileSync(getFoldersPath(), '{"later":1}');
    expect(await store.list()).toEqual([]);
    await store.create("x");
    expect(await store.read()).toMatchObject({ later: 1, folders: [{ name: "x" }] });
  });

  it("stops at a circle of parent folders", async () => {
    const { folders } = await store.read();
    // Closes the circle low, mid, top, low. It has to be written directly, because setParent
    // refuses such a move.
    for (const folder of folders) if (folder.name === "top") folder.parentId = id("low");
    await store.write({ folders });
    expect((await store.breadcrumb(id("mid"))).map((folder) => folder.name)).toEqual(["low", "top", "mid"]);
    // The search for ancestors of mid must end despite the circle. As side isn't among them, the
    // move is allowed.
    await expect(store.setParent(id("side"), id("mid"))).resolves.toMatchObject({ parentId: id("mid") });
  });
});
