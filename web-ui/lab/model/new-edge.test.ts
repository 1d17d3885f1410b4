/*
 * Checks which sides a new connection uses, and when it bends around a node in between.
 */
import { expect, it } from "vitest";
import { nodeOf } from "../../../server/lab/blueprint.fixture.js";
import { newEdge } from "./new-edge.js";

const nodes = [
  nodeOf("top"),
  nodeOf("middle", { x: 30, y: 128 }),
  nodeOf("bottom", { y: 256 }),
  nodeOf("next", { x: 256 }),
  nodeOf("last", { x: 512, y: 20 }),
];

// `top` and `bottom` are less than 192 apart in x, so they form a column and the line passes
// `middle` on the right.
it.each([
  ["top", "middle", "bottom", "top", null],
  ["bottom", "middle", "top", "bottom", null],
  ["top", "bottom", "right", "right", { dx: 60, dy: 0 }],
  ["top", "next", "right", "left", null],
  ["next", "bottom", "left", "right", null],
  ["last", "top", "bottom", "bottom", { dx: 0, dy: 60 }],
])("connects %s with %s, but never behind another node", (from, to, start, end, bend) => {
  expect(newEdge({ nodes, edges: [] }, from, to)).toMatchObject({
    source: { nodeId: from, handle: start },
    target: { nodeId: to, handle: end },
    bend,
  });
});
