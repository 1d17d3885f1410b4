/*
 * Pins down how boards nest, what the record schemas accept and fill in, and how file names are
 * made. The board tests share one fixture, in which a node's id is also the key of the board
 * inside it. The record tests start from a valid node or a minimal blueprint and vary it.
 */
import { describe, expect, it } from "vitest";
import { blueprintNodeSchema, blueprintSchema, proposalInputSchema } from "../records/blueprint.js";
import { boardOrder, parentBoardOf, pruneBoards } from "./board-tree.js";
import { BLUEPRINT_NODE_TYPES } from "./node-types.js";
import { blueprintSlug, uniqueBlueprintSlug } from "./slug.js";

/** Creates boards from the ids of their nodes, one letter each. */
function boardsOf(nodes: Record<string, string>) {
  // An empty text gives a board without nodes, because splitting it by "" gives an empty array.
  const board = (ids: string) => ({
    nodes: ids.split("").map((id) => blueprintNodeSchema.parse({ id, type: "api", name: id, x: 0, y: 0 })),
    edges: [],
  });
  return Object.fromEntries(Object.entries(nodes).map(([key, ids]) => [key, board(ids)]));
}

describe("the tree of boards", () => {
  // The root holds x, a and b; a holds d and e, and d holds a again, so the tree has a loop. No
  // board holds `lost`, so neither it nor f, which only `lost` holds, can be reached from the
  // root.
  const boards = boardsOf({ b: "c", root: "xab", a: "de", d: "a", e: "", lost: "f", f: "" });

  it("drops boards that can't be opened, and keeps the order", () => {
    expect(Object.keys(pruneBoards(boards))).toEqual(["b", "root", "a", "d", "e"]);
  });

  it("lists each board before those inside it", () => {
    expect(boardOrder(boards)).toEqual(["root", "a", "d", "e", "b"]);
    expect(boardOrder({})).toEqual(["root"]);
  });

  it("finds the first board that contains a node", () => {
    // Both root and d contain a, and root must win.
    expect([parentBoardOf(boards, "a"), parentBoardOf(boards, "c"), parentBoardOf(boards, "z")]).toEqual([
      "root",
      "b",
      null,
    ]);
  });
});

describe("records", () => {
  const node = { id: "a", type: "api", name: "A", x: 0, y: 0 };
  // Each row overrides fields of the valid node. The sizes lie on the limits or just past them.
  // `constructor` is a name that plain objects inherit, so a lookup that includes inherited keys
  // would wrongly accept it.
  it.each([
    [{}, true],
    [{ id: "x".repeat(64) }, true],
    [{ id: "x".repeat(65) }, false],
    [{ id: "a.b" }, false],
    [{ id: "__proto__" }, false],
    [{ type: "constructor" }, false],
    [{ w: 96, h: 600 }, true],
    [{ w: 95 }, false],
    [{ h: 601 }, false],
  ])("check a node with %j", (changes, isFine) => {
    expect(blueprintNodeSchema.safeParse({ ...node, ...changes }).success).toBe(isFine);
  });

  it("fill in what older files lack", () => {
    const required = { name: "Shop", linkedDir: "/shop", createdAt: "then", updatedAt: "now" };
    const id = "0123abcd-0000-9999-ffff-0123456789ab";
    expect(blueprintSchema.parse({ id, ...required })).toEqual({
      ...{ id, ...required, stack: "", boards: {}, undo: {}, redo: {}, customTypes: [] },
      ...{ writeMode: "propose", proposals: [], syncSlug: null },
    });
    expect(blueprintSchema.safeParse({ id: id.toUpperCase(), ...required }).success).toBe(false);
  });

  it("accept all 48 types of nodes, also in proposals", () => {
    expect(new Set(BLUEPRINT_NODE_TYPES).size).toBe(48);
    const addNodes = BLUEPRINT_NODE_TYPES.map((type) => ({ ref: type, type, name: type }));
    expect(proposalInputSchema.parse({ boardKey: "root", addNodes }).addNodes).toHaveLength(48);
  });
});

it("creates unique file names", () => {
  expect(["My Shop!", "äöü", "x".repeat(300)].map(blueprintSlug)).toEqual([
    "my-shop",
    "design",
    "x".repeat(200),
  ]);
  // The first gap is used: 2 is taken and 3 is free, although 4 is taken too.
  expect(uniqueBlueprintSlug("Shop", new Set(["shop", "shop-2", "shop-4"]))).toBe("shop-3");
});
