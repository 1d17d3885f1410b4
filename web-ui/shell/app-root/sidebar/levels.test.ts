import { describe, expect, it } from "vitest";
import { levelOf, matchCountText, moveAfterDrop, pathTo, searchAll, withSubgroups } from "./levels.js";

const group = (id: string, parentId: string | null = null, position?: number) => ({
  id,
  name: `Group ${id}`,
  parentId,
  position,
});
const project = (id: string, parentFolderId?: string | null, position?: number) => ({
  id,
  name: `Project ${id}`,
  repoPath: `/code/${id}`,
  parentFolderId,
  position,
});

const groups = [
  group("c"),
  group("a", null, 1),
  group("b", null, 0),
  group("inner", "a"),
  group("deep", "inner"),
];
const ids = (items: readonly { id: string }[]) => items.map(({ id }) => id).join(" ");

describe("levelOf", () => {
  const projects = [project("z"), project("y", null, 0), project("in", "a"), project("lost", "gone", 0)];

  it.each([
    ["the top, with what names a group that is gone after the rest", null, groups, "b a c", "y z lost"],
    ["a group", "a", groups, "inner", "in"],
    ["every project, while no group can be read", null, [], "", "y z lost in"],
  ])("shows %s", (_, parent, known, shownGroups, shownProjects) => {
    const level = levelOf(parent, { groups: known, projects });
    expect([ids(level.groups), ids(level.projects)]).toEqual([shownGroups, shownProjects]);
  });
});

describe("moveAfterDrop", () => {
  const level = [project("one"), project("two"), project("three"), project("lost", "gone")];
  const behind = (id: string, after: string) => ({ id, after, before: null });

  it.each([
    [
      "gives the whole order",
      { id: "three", after: "one", before: "two" },
      { order: ["one", "three", "two"] },
    ],
    ["leaves out what is kept elsewhere", behind("one", "lost"), { order: ["two", "three", "one"] }],
    ["moves in what was lost", { id: "lost", after: null, before: "one" }, { position: 0 }],
    ["adds an item from another level at the right position", behind("new", "two"), { position: 2 }],
  ])("%s", (_, drop, move) => {
    expect(moveAfterDrop(level, null, drop)).toEqual(move);
  });
});

describe("the tree of groups", () => {
  it("finds the path to a group, and all groups below it", () => {
    expect(ids(pathTo("deep", groups))).toBe("a inner deep");
    expect([...withSubgroups("a", groups)]).toEqual(["a", "inner", "deep"]);
  });

  it("stops if groups contain each other", () => {
    const circle = [group("x", "y"), group("y", "x")];
    expect(ids(pathTo("x", circle))).toBe("y x");
    expect([...withSubgroups("x", circle)]).toEqual(["x", "y"]);
  });
});

describe("searchAll", () => {
  const all = { groups, projects: [project("shop", "a"), project("deep")] };

  it.each([
    ["/code/shop", "", "shop", "1 project match"],
    ["deep", "deep", "deep", "1 project, 1 group match"],
    ["p", "c a b inner deep", "shop deep", "2 projects, 5 groups match"],
    ["nothing", "", "", "0 projects match"],
  ])("finds %s at every level", (query, foundGroups, foundProjects, text) => {
    const found = searchAll(query, all);
    expect([ids(found.groups), ids(found.projects)]).toEqual([foundGroups, foundProjects]);
    expect(matchCountText(found)).toBe(text);
  });
});
