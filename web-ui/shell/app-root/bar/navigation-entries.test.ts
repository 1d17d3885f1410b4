import { afterEach, describe, expect, it, vi } from "vitest";
import { listed } from "../../../../common/listed.js";
import { countWaiting } from "../../cowork/waiting-work.js";
import { formatNavCount } from "../../nav-count-badge.js";
import { currentEntry, navEntries, splitNavEntries } from "./nav-entries.js";
import { readNavLayout, resetNavLayout, setNavPlacement } from "./nav-layout.js";
import { splitFolder } from "./split-folder.js";

const feature = (id: string, enabled: boolean, groupId = "page") => ({
  id,
  groupId,
  enabled,
  label: `The ${id}`,
});
const keys = (entries: readonly { key: string }[]) => entries.map(({ key }) => key).join(" ");

/** A stand-in for the browser's storage. */
function openStorage(stored: Record<string, string> = {}) {
  const items = new Map(Object.entries(stored));
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, text: string) => items.set(key, text),
    removeItem: (key: string) => items.delete(key),
  });
  return items;
}

afterEach(() => vi.unstubAllGlobals());

describe("the entries of the bar", () => {
  it("follow the features and the user's rights", () => {
    expect(keys(navEntries(null, true))).toBe(
      "dev coworker focus lab studio sites inbox suggestions admin settings",
    );
    const features = [
      feature("page-lab", false),
      feature("wiki", true),
      feature("old", false),
      feature("rail-inbox", false, "rail"),
    ];
    expect(keys(navEntries(features, false))).toBe(
      "dev coworker focus studio sites page:wiki suggestions settings",
    );
  });

  it("are where the user moved them, otherwise in their default position", () => {
    const { row, more } = splitNavEntries(navEntries(null, false), { coworker: "more", settings: "row" });
    expect([keys(row), keys(more)]).toEqual([
      "dev inbox settings",
      "coworker focus lab studio sites suggestions",
    ]);
  });
});

it.each([
  ["dev", null, "dev"],
  ["dev", "tasks", "dev"],
  ["dev", "admin", "admin"],
  ["dev", "inbox", "inbox"],
  ["sites", null, "sites"],
] as const)("marks one entry as current: mode %s with the area %s is %s", (mode, area, marked) => {
  expect(currentEntry(navEntries(null, true), mode, area)).toBe(marked);
});

describe("the stored layout", () => {
  const KEY = "voxbury:navLayout";

  it("contains only moved entries, and is removed with the last one", () => {
    const items = openStorage();
    setNavPlacement("coworker", "more", "row");
    setNavPlacement("lab", "row", "more");
    expect(items.get(KEY)).toBe('{"coworker":"more","lab":"row"}');
    expect(readNavLayout()).toBe(readNavLayout());
    setNavPlacement("coworker", "row", "row");
    setNavPlacement("lab", "more", "more");
    expect(items.has(KEY)).toBe(false);
    setNavPlacement("lab", "row", "more");
    resetNavLayout();
    expect(items.has(KEY)).toBe(false);
  });

  it("lasts until the page closes if the storage is full", () => {
    const refuse = () => {
      throw new Error("full");
    };
    vi.stubGlobal("localStorage", { getItem: () => '{"lab":"row"}', setItem: refuse });
    setNavPlacement("lab", "more", "row");
    expect(readNavLayout()).toEqual({ lab: "more" });
  });

  it.each(["[]", "null", "{", '{"dev":"left"}', '"row"'])(
    "is empty if the stored text is damaged: %s",
    (text) => {
      openStorage({ [KEY]: text });
      expect(readNavLayout()).toEqual({});
    },
  );
});

describe("texts of the bar", () => {
  it.each([
    [3.7, "3"],
    [100, "99+"],
    [99, "99"],
    [0, null],
    [-1, null],
    [null, null],
    [Number.NaN, null],
  ])("formatNavCount(%s) is %s", (count, text) => {
    expect(formatNavCount(count)).toBe(text);
  });

  it("joins labels as in a sentence", () => {
    expect([[], ["Lab"], ["Lab", "Sites"], ["Focus", "Lab", "Settings"]].map(listed)).toEqual([
      "",
      "Lab",
      "Lab and Sites",
      "Focus, Lab and Settings",
    ]);
  });

  it.each([
    ["/home/ann/code/shop/", "/home/ann/code/", "shop"],
    ["C:\\code\\shop\\", "C:\\code\\", "shop"],
    ["", "", ""],
  ])("splitFolder separates the folder's name: %s", (path, leading, name) => {
    expect(splitFolder(path)).toEqual({ leading, name });
  });
});

it("countWaiting counts the Cowork items that can't continue without the user", () => {
  const item = (status: string, boardCardId?: string, archived = false) => ({
    status,
    archived,
    links: { boardCardId, boardProjectSlug: "cowork" },
  });
  const items = [
    item("ready"),
    item("ready", undefined, true),
    item("working"),
    item("handed-off", "done"),
    item("handed-off", "paused"),
    item("failed", "done"),
    item("failed", "left"),
  ];
  const cards = {
    done: { columnId: "done" },
    left: { columnId: "backlog" },
    paused: { columnId: "in-progress", sessionState: "paused" as const },
  };
  expect(countWaiting(items, cards)).toBe(3);
  expect(countWaiting(items)).toBe(3);
});
