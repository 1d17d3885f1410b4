/*
 * Checks the pure helpers behind the list: grouping, scopes, filters, stored settings, titles,
 * icons and the splitting of text at searched words. The grouping and scope tests share one set of
 * items and projects, so an item added there changes the expected numbers and orders of both.
 */
import { describe, expect, it } from "vitest";
import type { CoworkerItem } from "../../../common/records/cowork.js";
import { readItem } from "../../../common/records/cowork-items.js";
import { groupRecentWork, itemsInScope, parseCollapsedSections } from "./group-items.js";
import { splitAtMatches } from "./highlight-matches.js";
import { displayTitle, itemTypeIcon } from "./titles.js";
import { countByWorkFilter, workFilterFrom } from "./work-filters.js";

/**
 * Equal dates and a title equal to the id are the defaults, so that a test item states only what
 * matters for it. `more` comes last and therefore wins.
 */
const item = (id: string, more: Partial<CoworkerItem> = {}) =>
  readItem({
    id,
    type: "chat",
    title: id,
    input: null,
    status: "done",
    createdAt: "2026-01-01",
    updatedAt: "2026-01-01",
    ...more,
  });

const project = (id: string, archived = false) => ({
  id,
  name: `P ${id}`,
  archived,
  createdAt: "",
  updatedAt: "",
});
/**
 * "gone" is archived, which sends its item to the main scope and to "Chats and tasks".
 */
const projects = [project("new"), project("empty"), project("gone", true)];
const items = [
  item("old"),
  item("late", { updatedAt: "2026-02-01" }),
  item("later created", { createdAt: "2026-01-02" }),
  item("design", { type: "dna", projectId: "new" }),
  item("pinned design", { type: "dna", projectId: "new", pinned: true }),
  item("in project", { projectId: "new" }),
  item("of removed", { projectId: "gone" }),
  item("archived", { archived: true, pinned: true }),
];

describe("groupRecentWork", () => {
  it.each([
    [null, ["Pinned", "Vediza DAV", "P new", "Chats and tasks"]],
    ["empty", ["Pinned", "Vediza DAV", "P new", "P empty", "Chats and tasks"]],
  ])("groups the items while the list is filtered by project %s", (shown, labels) => {
    const groups = groupRecentWork(items, projects, shown);
    expect(groups.map(({ label }) => label)).toEqual(labels);
    const ids = (label: string) => groups.find((group) => group.label === label)?.items.map(({ id }) => id);
    expect(ids("Pinned")).toEqual(["pinned design"]);
    expect(ids("P new")).toEqual(["in project"]);
    // "late" leads by its update date. The others tie on that, so the creation date puts "later
    // created" next.
    expect(ids("Chats and tasks")).toEqual(["late", "later created", "old", "of removed"]);
  });
});

// Of the 8 items, "all" leaves out the archived one. "of removed" counts twice: among the 4 of
// "main" and as the only one of "gone".
it.each([
  ["all", 7],
  ["main", 4],
  ["new", 3],
  ["gone", 1],
])("returns the items in the scope %s", (scope, count) => {
  expect(itemsInScope(items, projects, scope)).toHaveLength(count);
});

it("counts items by filter, and reads stored settings", () => {
  expect(countByWorkFilter(["needs-you", "stalled", "failed", "running", "done"])).toEqual({
    "needs-you": 3,
    active: 4,
    all: 5,
  });
  expect([null, "nope", "all"].map(workFilterFrom)).toEqual(["active", "active", "all"]);
  // Only the boolean `true` survives, so the text "true" and `false` are both dropped.
  expect(parseCollapsedSections({ pinned: true, dna: "true", chats: false })).toEqual({ pinned: true });
});

it.each([
  ["🚀 https://www.example.com/prices/", "example.com/prices"],
  ["👩🏽‍💻 Onboarding", "Onboarding"],
  ["2025 budget", "2025 budget"],
  ["✈️", "✈️"],
  ["  HTTPS://WWW.Shop.de//  ", "Shop.de"],
  ["https://a.de is down", "https://a.de is down"],
])("shows the title %s as %s", (title, shown) => {
  expect(displayTitle(title)).toBe(shown);
});

// Every plain object inherits "constructor", so a lookup without an own-property check would
// return a function instead of an icon name.
it("has an icon for each item type, and a default for unknown ones", () => {
  expect([itemTypeIcon("seo"), itemTypeIcon("constructor")]).toEqual(["link", "file"]);
});

// Matches stand at the odd positions of the result, hence the empty first part when the text
// starts with one. The "." must match literally, not as a pattern.
it.each([
  ["Budget (2025) plan", "budget 2025)", ["", "Budget", " (", "2025)", " plan"]],
  ["a.b", ".", ["a", ".", "b"]],
  ["Plan", "  ", ["Plan"]],
])("finds in %j the words of %j", (text, query, parts) => {
  expect(splitAtMatches(text, query)).toEqual(parts);
});
