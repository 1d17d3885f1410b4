/*
 * Exercises the search over items and archived projects: whether an item matches, which texts are
 * collected from it, and which excerpts explain a match. Cases name just the fields they depend
 * on, but the default title, type and status take part in matching too. The last group uses one
 * set of projects and items both for searching and for the plans that archive or restore a
 * project.
 */
import { describe, expect, it } from "vitest";
import { planProjectRemoval, planProjectRestore } from "../../server/store/cowork/project-removal.js";
import type { CoworkerItem } from "../records/cowork.js";
import {
  archiveSearchSnippets,
  collectSearchStrings,
  matchesQuery,
  searchArchivedProjects,
} from "./search.js";

function item(fields: Partial<CoworkerItem>): CoworkerItem {
  return {
    id: "i",
    type: "email",
    title: "Spring offer",
    input: null,
    status: "ready",
    createdAt: "",
    updatedAt: "",
    ...fields,
  };
}

/**
 * "Needle" starts at 114, so its excerpt runs from 84 to 170: 16 a's come before the words and 49
 * b's after the line break.
 */
const long = `${"a".repeat(100)} begins here  Needle\n${"b".repeat(100)}`;

describe("matchesQuery", () => {
  // Words may come from different fields, but "offeremail" fails because a separator stands
  // between title and type.
  it.each([
    ["  ", true],
    ["OFFER email ready", true],
    ["offer 42 deep", true],
    ["offer absent", false],
    ["offeremail", false],
  ])("matches %j: %s", (query, expected) => {
    expect(matchesQuery(item({ input: { n: 42, list: [["deep"]] } }), query)).toBe(expected);
  });
});

describe("collectSearchStrings", () => {
  // "six" sits at level 6, the deepest that is read, and "seven" at level 7.
  it.each([
    [
      "goes into lists and objects in order",
      { a: ["x", "", null], b: 1, c: { d: false } },
      ["x", "1", "false"],
    ],
    ["stops below the sixth level", [[[[[["six", ["seven"]]]]]]], ["six"]],
    ["cuts long texts", ["x".repeat(3000)], ["x".repeat(2000)]],
    ["stops after 200 texts", Array(300).fill("x"), Array(200).fill("x")],
  ])("%s", (_, value, expected) => {
    expect(collectSearchStrings(value)).toEqual(expected);
  });
});

describe("archiveSearchSnippets", () => {
  // A word that an earlier excerpt already shows gets none of its own. Excerpts come from input
  // and output alone.
  it.each([
    ["nothing for no words", "", {}, null],
    ["nothing for what the title shows", "offer SPRING", { input: "spring offer" }, null],
    [
      "the text around a word",
      "needle",
      { input: long },
      `…${"a".repeat(16)} begins here Needle ${"b".repeat(49)}…`,
    ],
    ["a short text whole", "needle", { output: { body: "one  needle" } }, "one needle"],
    ["only the word that the title lacks", "offer needle", { input: ["offer", "needle"] }, "needle"],
    [
      "one piece for two words in it",
      "needle thread",
      { input: ["a needle and thread", "thread"] },
      "a needle and thread",
    ],
    ["a piece for each word", "needle thread", { input: "needle", output: "thread" }, "needle thread"],
    ["nothing for a match in type or status", "ready", {}, null],
  ])("shows %s", (_, query, fields, expected) => {
    expect(archiveSearchSnippets(item(fields), query)).toBe(expected);
  });
});

describe("archived projects", () => {
  const project = (id: string, name: string, archived?: boolean) => ({
    id,
    name,
    archived,
    createdAt: "",
    updatedAt: "u",
  });
  const projects = [project("p1", "Alpha", true), project("p2", "Beta", true), project("p3", "Alpha open")];
  const items = [
    item({ id: "a", projectId: "p2", archived: true }),
    item({ id: "b", projectId: "p2", archived: true, input: "alpha" }),
    item({ id: "c", projectId: "p1" }),
    item({ id: "d" }),
  ];

  // Results read as id:itemCount. "alpha" finds p2 through the input of item b, yet the count
  // covers both of its archived items. p3 has the word in its name but isn't archived.
  it.each([
    ["", ["p1:0", "p2:2"]],
    ["alpha", ["p1:0", "p2:2"]],
    ["BETA", ["p2:2"]],
    ["offer", ["p2:2"]],
    ["gamma", []],
  ])("are found by name or item: %j", (query, expected) => {
    const rows = searchArchivedProjects(
      projects,
      items.filter((each) => each.archived),
      query,
    );
    expect(rows.map((row) => `${row.id}:${row.itemCount}`)).toEqual(expected);
  });

  it("are archived and restored together with their items", () => {
    expect(planProjectRemoval(items, "p1", "archive")).toEqual([{ id: "c", patch: { archived: true } }]);
    // toEqual would ignore a key whose value is undefined, so the strict comparison is needed to
    // prove that the patch contains projectId.
    expect(planProjectRemoval(items, "p1", "move-to-main")).toStrictEqual([
      { id: "c", patch: { projectId: undefined } },
    ]);
    expect(planProjectRestore(items, "p2").map((plan) => plan.id)).toEqual(["a", "b"]);
    expect(planProjectRestore(items, "p1")).toEqual([]);
  });
});
