/*
 * Tests the drawing that stands between React Flow's change events and the stored board, without
 * rendering anything. `openDrawing` plays the part of the page: it stores what the drawing reports
 * and then calls `follow` with a new owner, as after a render. The tests send drags, resizes,
 * connections and bends, and check both what was reported and what is drawn. The last test covers
 * the search for a free place for a new node.
 */
import { type EdgeChange, EdgeChangeset, type NodeChange, NodeChangeset } from "@xyflow/react";
import { describe, expect, it } from "vitest";
import { joinBoards } from "../../../common/lab/join-boards.js";
import type { BlueprintBoard } from "../../../common/records/blueprint.js";
import { boardOf, edgeOf, nodeOf } from "../../../server/lab/blueprint.fixture.js";
import { BoardDrawing } from "./board-drawing.js";
import { type CanvasEdge, type CanvasNode, toCanvasElements } from "./canvas-elements.js";
import { type BoardSelection, findFreePosition } from "./drawn-board.js";

/**
 * A bend that the simulated page refuses, so that a test can trigger a refusal.
 */
const TOO_FAR = 4_000;
const NOTHING: BoardSelection = { nodes: [], edges: [] };

/** A canvas, and a page that stores its changes. */
function openDrawing(board: BlueprintBoard) {
  // Every board that the drawing reports, including refused ones, because it is recorded before
  // the check.
  const changes: BlueprintBoard[] = [];
  const page = { board, selected: NOTHING, isHeld: false };
  // Builds a new owner from the current state of `page`. `stored` is computed again each time, as
  // on a new render.
  const ownerOf = () => ({
    ...page,
    stored: toCanvasElements(page.board, { root: page.board }, []),
    onSelect: (selected: BoardSelection) => update({ selected }),
    onChange: (next: BlueprintBoard, began: BlueprintBoard) => {
      changes.push(next);
      if (next.edges.some(({ bend }) => bend?.dx === TOO_FAR)) return false;
      // Joins the reported board with the page's current one, starting from `began`. That way a
      // change that others made during a drag isn't overwritten.
      update({ board: joinBoards(began, next, page.board) });
      return true;
    },
    onOpenNode: () => {},
  });
  const drawing = new BoardDrawing(ownerOf());
  // Also used by the callbacks above. They only run after this line, once a test sends an event.
  const update = (change: Partial<typeof page>) => {
    Object.assign(page, change);
    drawing.follow(ownerOf());
  };
  return {
    ...{ drawing, changes, page, update },
    onNodes: (...list: NodeChange<CanvasNode>[]) => drawing.onNodesChange(new NodeChangeset(list)),
    onEdges: (...list: EdgeChange<CanvasEdge>[]) => drawing.onEdgesChange(new EdgeChangeset(list)),
    node: (id: string) => drawing.get().nodes.find((node) => node.id === id),
  };
}

const move = (id: string, x: number, dragging: boolean): NodeChange<CanvasNode> => ({
  ...{ id, type: "position", position: { x, y: 0 }, dragging },
});
const size = (width: number, height: number, more: object = {}): NodeChange<CanvasNode> => ({
  ...{ id: "a", type: "dimensions", dimensions: { width, height }, ...more },
});

describe("a board on the canvas", () => {
  it("changes once per drag or resize, but not when it is measured or something is selected", () => {
    const { changes, onNodes, onEdges } = openDrawing(boardOf("a b", "a-b"));
    onNodes(size(192, 64));
    onNodes({ id: "a", type: "select", selected: true });
    onEdges({ id: "a-b", type: "select", selected: true });
    // Ends a drag at x 0, where the node already is, so there is nothing to report.
    onNodes(move("a", 0, false));
    expect(changes).toEqual([]);

    for (const x of [10, 20, 30]) onNodes(move("a", x, true));
    expect(changes).toEqual([]);
    // Positions and sizes are stored as whole numbers: 30.4 becomes 30 here, and 130.4 by 70.6
    // becomes 130 by 71 below.
    onNodes(move("a", 30.4, false));
    onNodes(size(130.4, 70.6, { resizing: true, setAttributes: true }));
    onNodes(size(130.4, 70.6, { resizing: false }));
    expect(changes.map(({ nodes }) => nodes[0])).toEqual([
      nodeOf("a", { x: 30 }),
      nodeOf("a", { x: 30, w: 130, h: 71 }),
    ]);
  });

  it("connects, reconnects and bends", () => {
    const { drawing, changes, page } = openDrawing(boardOf("a b c"));
    const ends = { source: "a", sourceHandle: "right", target: "b", targetHandle: "left" };
    drawing.onConnect(ends);
    const edge = drawing.get().edges[0] ?? expect.fail();
    const { id } = edge;
    expect(page.board.edges).toEqual([edgeOf("a", "b", { id })]);
    drawing.onReconnect(edge, { ...ends, target: "c" });
    // Two steps of one bend. Only `letGo` reports it, with the last value, so connecting,
    // reconnecting and bending make three changes in total.
    for (const dy of [8, 16]) drawing.onBend(id, { dx: 0, dy });
    drawing.letGo();
    // End a drag without having moved anything. This must not report a change.
    drawing.letGo();
    expect(page.board.edges).toEqual([edgeOf("a", "c", { id, bend: { dx: 0, dy: 16 } })]);
    expect(changes).toHaveLength(3);

    // A connection that is dropped while it is being drawn. The `onConnect` that still follows
    // must add no edge, and after the end there is nothing left to drop.
    drawing.onConnectStart();
    expect(drawing.dropConnection()).toBe(true);
    drawing.onConnect(ends);
    drawing.onConnectEnd();
    expect([drawing.dropConnection(), changes.length]).toEqual([false, 3]);
  });

  it("lets the user finish a drag, and then shows what others have changed", () => {
    const { drawing, onNodes, node, update, page } = openDrawing(boardOf("a b", "a-b"));
    onNodes(size(192, 64));
    onNodes(move("a", 50, true));
    // Somebody else deletes "a" and adds "c" while "a" is being dragged. The drawing keeps "a" at
    // 50 until the drag ends. Then the join brings "a" back with its new position, behind the
    // stored nodes, and its edge stays too.
    update({ board: boardOf("b c") });
    expect(node("a")?.position.x).toBe(50);
    onNodes(move("a", 60, false));
    expect(page.board.nodes.map(({ id, x }) => [id, x])).toEqual([
      ["b", 0],
      ["c", 0],
      ["a", 60],
    ]);
    expect([node("a")?.measured, drawing.get().edges.length]).toEqual([{ width: 192, height: 64 }, 1]);

    // Bends the edge and returns it to the start, while "d" arrives in between. Even without a
    // change to report, letting go has to show what was held back.
    drawing.onBend("a-b", { dx: 8, dy: 0 });
    update({ board: { ...page.board, nodes: [...page.board.nodes, nodeOf("d")] } });
    drawing.onBend("a-b", { dx: 0, dy: 0 });
    drawing.letGo();
    expect(node("d")).toBeDefined();
  });

  it("is drawn as before if a change is refused", () => {
    const { drawing } = openDrawing(boardOf("a b", "a-b"));
    drawing.onBend("a-b", { dx: TOO_FAR, dy: 0 });
    drawing.letGo();
    expect(drawing.get().edges[0]?.data?.bend).toBeNull();
  });

  it("redraws only what has changed", () => {
    const { drawing, node, update, page } = openDrawing(boardOf("a b c", "b-c"));
    const { nodes, edges } = drawing.get();
    // Clones have equal content but a new identity. Only "a" really differs, so the other nodes
    // and the whole edge list must remain the same objects as before.
    const [, ...others] = structuredClone(page.board.nodes);
    update({ board: { ...structuredClone(page.board), nodes: [nodeOf("a", { name: "New" }), ...others] } });
    expect(node("a")?.data.name).toBe("New");
    expect(drawing.get().nodes.map((other) => nodes.includes(other))).toEqual([false, true, true]);
    expect(drawing.get().edges).toBe(edges);
  });

  it("accepts selections but no changes while it is held", () => {
    const { drawing, onNodes, node, update, page, changes } = openDrawing(boardOf("a b"));
    onNodes(move("a", 50, true));
    // Holding the board in the middle of a drag throws the drag away, so "a" is back at 0. The
    // moves and the connection that follow are ignored, but the selection still reaches the page.
    update({ isHeld: true });
    expect(node("a")?.position.x).toBe(0);
    onNodes(move("a", 60, true));
    onNodes(move("a", 60, false));
    drawing.onConnect({ source: "a", sourceHandle: "top", target: "b", targetHandle: "top" });
    onNodes({ id: "b", type: "select", selected: true });
    expect(page.selected).toEqual({ nodes: ["b"], edges: [] });
    expect([node("a")?.position.x, drawing.get().edges, changes]).toEqual([0, [], []]);
  });
});

it("puts a new node in the middle, or next to the nodes that are there", () => {
  const positionsOf = (nodes: ReturnType<typeof nodeOf>[]) =>
    toCanvasElements({ nodes, edges: [] }, {}, []).nodes;
  const nodes: ReturnType<typeof nodeOf>[] = [];
  for (const id of ["a", "b", "c", "d"]) {
    nodes.push(nodeOf(id, findFreePosition({ x: 100, y: 100 }, positionsOf(nodes))));
  }
  // The first node is centred on the point: 100 − 192 / 2 = 4 and 100 − 64 / 2 = 68. The next ones
  // go 128 below and 128 above it, and the fourth goes 256 to the right.
  expect(nodes.map(({ x, y }) => [x, y])).toEqual([
    [4, 68],
    [4, 196],
    [4, -60],
    [260, 196],
  ]);
  // A node that is as large as the view.
  const [large] = positionsOf([nodeOf("large", { x: -300, y: -300 })]);
  // This node covers y from −300 to 300. One step down, at 196, is still inside it, so the result
  // is two steps down: 68 + 2 × 128 = 324.
  const measured = { width: 800, height: 600 };
  expect(findFreePosition({ x: 100, y: 100 }, large ? [{ ...large, measured }] : [])).toEqual({
    x: 4,
    y: 324,
  });
});
