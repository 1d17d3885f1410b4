/*
 * Tests the pure functions between a stored board and what the canvas draws. Boards go through
 * `toCanvasElements` and back through `toStoredBoard`, so a field lost in either direction fails
 * the comparison. The rest checks the look of nodes, the geometry of lines in plain coordinates,
 * and edits to connections. No canvas is rendered, and the cases share only constants that they
 * don't change.
 */
import { describe, expect, it } from "vitest";
import { BLUEPRINT_NODE_TYPES } from "../../../common/lab/node-types.js";
import type { BlueprintNode, CustomNodeType } from "../../../common/records/blueprint.js";
import { boardOf, edgeOf, nodeOf } from "../../../server/lab/blueprint.fixture.js";
import { nodeLook, toCanvasElements, toStoredBoard } from "./canvas-elements.js";
import { applyEdgePatch, arrowMarkers, flipEdge } from "./edge-edits.js";
import { bendPoint, besideEnds, type EdgeEnd, edgePath } from "./edge-path.js";
import { PALETTE_GROUPS } from "./tables.js";

it("lists each type once in the palette", () => {
  const types = PALETTE_GROUPS.flatMap((group) => group.types);
  expect(PALETTE_GROUPS.map((group) => group.types.length)).toEqual([9, 8, 8, 6, 5, 4, 8]);
  // Sorting both lists ignores the order of the palette, but a type that is missing or offered
  // twice still makes them differ.
  expect(types.toSorted()).toEqual(BLUEPRINT_NODE_TYPES.toSorted());
});

/**
 * Its diamond and lime differ from the card and rose of the built-in "custom" type, so the cases
 * below can tell which look was used.
 */
const SEARCH: CustomNodeType = {
  ...{ id: "search", name: "Search", description: "", icon: "search", color: "lime", shape: "diamond" },
  domain: "data",
};

describe("a board on the canvas", () => {
  it("is stored unchanged", () => {
    // The bend of 1.5 has to survive as it is, because only positions and sizes are rounded.
    const board = {
      nodes: [
        nodeOf("a", { w: 130, h: 71, textAlign: "right", x: -10 }),
        nodeOf("constructor", { type: "custom", customType: "Bus", customTypeId: "search" }),
      ],
      edges: [
        edgeOf("a", "constructor", {
          ...{ label: "SQL", condition: "on 401", color: "rose", arrow: "dual" },
          ...{ bend: { dx: 1.5, dy: 0 }, lineStyle: "dotted", shape: "elbow" },
        }),
      ],
    };
    const { nodes, edges } = toCanvasElements(board, { root: board, a: boardOf("") }, [SEARCH]);
    // The id "constructor" exists on every plain object by inheritance, so looking it up without
    // `Object.hasOwn` would wrongly report an inner board.
    expect(nodes.map(({ data }) => data.hasInternals)).toEqual([true, false]);
    expect(toStoredBoard(nodes, edges)).toEqual(board);
    expect(toCanvasElements(undefined, {}, [])).toEqual({ nodes: [], edges: [] });
  });

  it("rounds positions half up, and completes a new connection", () => {
    const { nodes } = toCanvasElements(boardOf("a"), {}, []);
    const moved = nodes.map((node) => ({ ...node, position: { x: 10.5, y: -10.5 } }));
    // Without handles and data, as after the user has drawn a line, both sides fall back to "top"
    // and the other fields to their defaults.
    const board = toStoredBoard(moved, [{ id: "e", type: "blueprint", source: "a", target: "a" }]);
    expect(board.nodes).toEqual([nodeOf("a", { x: 11, y: -10 })]);
    const end = { nodeId: "a", handle: "top" } as const;
    expect(board.edges).toEqual([edgeOf("a", "a", { id: "e", source: end, target: end })]);
  });

  it.each<[string, Partial<BlueprintNode>, object]>([
    ["a type", { type: "decision" }, { label: "Decision", shape: "diamond", color: "amber" }],
    ["a word", { type: "custom", customType: "Bus" }, { label: "Bus", shape: "card", color: "rose" }],
    ["no word", { type: "custom", customType: "" }, { label: "Custom", icon: "sparkles" }],
    [
      "a type of the user's own",
      { type: "custom", customType: "Bus", customTypeId: "search" },
      { label: "Search", shape: "diamond", color: "lime", icon: "search" },
    ],
    ["one that is gone", { type: "custom", customType: "Bus", customTypeId: "gone" }, { label: "Bus" }],
  ])("draws a node by %s", (_, node, look) => {
    const { nodes } = toCanvasElements({ nodes: [nodeOf("a", node)], edges: [] }, {}, [SEARCH]);
    // The id "gone" matches no type, so the label falls back to the stored word "Bus". An empty
    // word counts as none and gives "Custom".
    expect(nodeLook(nodes[0]?.data ?? expect.fail())).toMatchObject(look);
  });
});

const from: EdgeEnd = { x: 0, y: 0, side: "right" };
const to = (x: number, y: number): EdgeEnd => ({ x, y, side: "left" });

describe("a connection", () => {
  // For the elbow, the middle (50, 30) plus the bend gives (60, 30), and the corners lead through
  // it. The curve's control point is at y = 80 so that the line itself passes y = 40. A bend of
  // zero still counts as one, and adds a corner in the middle.
  it.each([
    ["straight", to(100, 0), { dx: 0, dy: 40 }, "M0,0 L50,40 L100,0", { x: 50, y: 40 }],
    ["straight", to(100, 0), { dx: 0, dy: 0 }, "M0,0 L50,0 L100,0", { x: 50, y: 0 }],
    ["elbow", to(100, 60), { dx: 10, dy: 0 }, "M0,0 L60,0 L60,30 L100,30 L100,60", { x: 60, y: 30 }],
    ["curved", to(100, 0), { dx: 0, dy: 40 }, "M0,0 Q50,80 100,0", { x: 50, y: 40 }],
  ] as const)("goes through its bend if it is %s", (shape, target, bend, path, label) => {
    expect(edgePath(shape, from, target, bend)).toEqual({ path, label });
    expect(bendPoint(from, target, bend)).toEqual(label);
  });

  it("leaves its nodes at a right angle if it isn't bent", () => {
    expect(edgePath("curved", from, to(100, 0), null)).toEqual({
      ...{ path: "M0,0 C50,0 50,0 100,0", label: { x: 50, y: 0 } },
    });
  });

  it("can be drawn as two lines on both sides of its middle", () => {
    expect(besideEnds(from, to(100, 0), 5).map(({ y }) => y)).toEqual([5, 5]);
    expect(besideEnds(from, to(100, 0), -5).map(({ y }) => y)).toEqual([-5, -5]);
    // Ends at the same point have no direction, and dividing by their distance of 0 would give
    // NaN, so they come back unmoved.
    expect(besideEnds(from, to(0, 0), 5)).toEqual([from, to(0, 0)]);
  });

  it("has the arrowheads of its kind, in the colour of its line", () => {
    const ends = (["none", "forward", "both", "dual"] as const).map((arrow) =>
      Object.keys(arrowMarkers(arrow, null)),
    );
    // The order of the keys matters here, so `markerStart` has to be set before `markerEnd`.
    expect(ends).toEqual([[], ["markerEnd"], ["markerStart", "markerEnd"], ["markerStart", "markerEnd"]]);
    expect(arrowMarkers("forward", "rose").markerEnd?.color).toBe("#fb7185");
  });

  it("can be changed partly, and flipped", () => {
    // A null in the patch overwrites the old colour, whereas a field that the patch leaves out
    // stays.
    const edge = applyEdgePatch(edgeOf("a", "b", { color: "rose" }), { color: null, arrow: "both" });
    expect(edge).toEqual(edgeOf("a", "b", { arrow: "both" }));
    // Each handle moves along with its node, so the line still touches the same sides.
    expect(flipEdge(edge)).toMatchObject({
      ...{ source: { nodeId: "b", handle: "left" }, target: { nodeId: "a", handle: "right" }, arrow: "both" },
    });
  });
});
