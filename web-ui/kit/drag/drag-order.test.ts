/*
 * Tests the geometry of dragging with hand-made boxes, so no page has to be rendered. The cases
 * cover the drop position under a point, the order after a drop, the moves of the arrow keys and
 * the scroll step near an edge. Drop positions are checked by their neighbours, with null where
 * there is none.
 */
import { describe, expect, it } from "vitest";
import { scrollStep } from "./auto-scroll.js";
import {
  type ArrowKey,
  currentPosition,
  type DropPosition,
  isSamePosition,
  nextPosition,
  orderAfterDrop,
  positionAt,
  type ShownList,
} from "./drag-order.js";

/** A column of rows that are 40 high, with gaps of 10. The first row starts at 100. */
function column(id: string, left: number, ...items: string[]): ShownList {
  // The list's own box reaches from 0 to 600. Three rows lie at 100 to 140, 150 to 190 and 200 to
  // 240, so their middles are 120, 170 and 220.
  const row = (top: number, height = 40) => ({ left, right: left + 200, top, bottom: top + height });
  return {
    id,
    box: row(0, 600),
    items: items.map((item, index) => ({ id: item, box: row(100 + index * 50) })),
  };
}

describe("positionAt", () => {
  const list = column("list", 0, "a", "b", "c");

  it.each([
    ["above all", 0, null, "a"],
    ["the upper half of a row", 165, "a", "b"],
    ["the lower half of a row", 175, "b", "c"],
    ["the rest of the column", 500, "c", null],
  ])("finds the drop position: %s", (_, y, after, before) => {
    expect(positionAt(list, "vertical", { x: 9, y }, "other")).toEqual({ list: "list", after, before });
  });

  it("ignores the dragged row, whose own position changes nothing", () => {
    const over = (y: number) => positionAt(list, "vertical", { x: 9, y }, "b");
    // Without "b", the middles that count are 120 and 220. Each height between them therefore
    // gives the gap between "a" and "c", which is where "b" already is.
    for (const y of [125, 155, 185, 215])
      expect(isSamePosition(over(y), currentPosition(list, "b"))).toBe(true);
    expect(over(115)).toMatchObject({ after: null, before: "a" });
    expect(over(225)).toMatchObject({ after: "c", before: null });
    expect(currentPosition(list, "gone")).toBeNull();
  });

  it("uses the width in a horizontal list", () => {
    const box = (left: number) => ({ left, right: left + 100, top: 0, bottom: 50 });
    const board = { id: "board", box: box(0), items: [1, 2].map((n) => ({ id: `${n}`, box: box(n * 100) })) };
    expect(positionAt(board, "horizontal", { x: 170, y: 0 }, "x")).toMatchObject({ after: "1", before: "2" });
  });
});

describe("orderAfterDrop", () => {
  // A search hides "h1" and "h2".
  const order = ["h1", "a", "h2", "b", "c"];

  // The neighbours are shown items, so null doesn't mean an end of the whole order: "c" dropped
  // first lands behind the hidden "h1", and "a" dropped after "b" still comes before "c".
  it.each([
    ["in front of a shown item", "c", "a", "b", ["h1", "a", "h2", "c", "b"]],
    ["first of the shown", "c", null, "a", ["h1", "c", "a", "h2", "b"]],
    ["behind the last shown", "a", "b", null, ["h1", "h2", "b", "a", "c"]],
    ["from another list", "new", null, "a", ["h1", "new", "a", "h2", "b", "c"]],
    ["into a list that shows nothing", "new", null, null, [...order, "new"]],
    ["in front of what went meanwhile", "c", "a", "gone", ["h1", "a", "c", "h2", "b"]],
    ["where both neighbours went", "a", "gone", "gone too", ["h1", "h2", "b", "c", "a"]],
  ])("moves an item %s", (_, id, after, before, result) => {
    expect(orderAfterDrop(order, id, { after, before })).toEqual(result);
  });
});

describe("nextPosition", () => {
  const board = [column("todo", 0, "a", "b", "c"), column("doing", 220, "d"), column("done", 440)];
  const walk = (lists: ShownList[], dragged: string, ...arrows: ArrowKey[]) => {
    const start = lists.flatMap((list) => currentPosition(list, dragged) ?? [])[0];
    if (!start) throw new Error("It is in no list.");
    // Where `nextPosition` returns null, the walk stays where it is, so a case can push against an
    // edge.
    const step = (position: DropPosition, arrow: ArrowKey) =>
      nextPosition(lists, "vertical", position, dragged, arrow) ?? position;
    const { list, before } = arrows.reduce(step, start);
    return `${list}:${before}`;
  };

  // Moving right from "b" compares heights: its middle is 170, and the gaps around "d" are at 100
  // and 140, so the one after "d" is nearer.
  it.each<[string, ArrowKey[], string]>([
    ["down one", ["ArrowDown"], "todo:null"],
    ["up, and no farther than the top", ["ArrowUp", "ArrowUp"], "todo:a"],
    ["over at the same height", ["ArrowRight"], "doing:null"],
    ["into an empty column", ["ArrowRight", "ArrowRight", "ArrowRight"], "done:null"],
    ["there and back", ["ArrowRight", "ArrowUp", "ArrowLeft"], "todo:a"],
    ["nowhere beyond the first column", ["ArrowLeft"], "todo:c"],
  ])("moves %s", (_, arrows, position) => {
    expect(walk(board, "b", ...arrows)).toBe(position);
  });

  it("goes through the lists of a tree in the order on the screen", () => {
    const box = (top: number, left = 0) => ({ left, right: 200, top, bottom: top + 30 });
    // The inner list overlaps the root list sideways, so up and down treat their gaps as one
    // sequence: 0 before "a", 30 before "c", 60 after "c" and 105 for "b" itself.
    const tree = [
      {
        id: "root",
        box: { ...box(0), bottom: 200 },
        items: [
          { id: "a", box: box(0) },
          { id: "b", box: box(90) },
        ],
      },
      { id: "in a", box: { ...box(30, 12), bottom: 90 }, items: [{ id: "c", box: box(30, 12) }] },
    ];
    const up = (count: number) => walk(tree, "b", ...Array<ArrowKey>(count).fill("ArrowUp"));
    expect([1, 2, 3, 4].map(up)).toEqual(["in a:null", "in a:c", "root:a", "root:a"]);
  });
});

it("handles a horizontal list that wraps into several rows", () => {
  const box = (left: number, top: number) => ({ left, right: left + 10, top, bottom: top + 10 });
  const items = ["a", "b", "c", "d"].map((id, at) => ({ id, box: box((at % 2) * 10, at < 2 ? 0 : 12) }));
  const icons = { id: "icons", box: { left: 0, right: 20, top: 0, bottom: 22 }, items };
  const at = (x: number, y: number) => positionAt(icons, "horizontal", { x, y }, "other").before;
  // The second row counts as shifted right by the list's width of 20. The point (12, 15) thus
  // becomes 32, past the middle of "c" at 25 but not that of "d" at 35.
  expect([at(2, 5), at(18, 5), at(2, 15), at(12, 15), at(18, 15)]).toEqual(["a", "c", "c", "d", null]);
  const right = (position: DropPosition | null) =>
    position && nextPosition([icons], "horizontal", position, "a", "ArrowRight");
  const steps = [currentPosition(icons, "a")].flatMap((own) => [right(own), right(right(own))]);
  expect(steps).toMatchObject([{ before: "c" }, { before: "d" }]);
});

it("scrolls faster the nearer the pointer is to an edge", () => {
  // The edge zone is 48 wide here, since a quarter of 600 is more. At 24 the pointer is halfway
  // into it, which gives half of 16, and beyond the end the step stays at 16.
  const steps = [0, 24, 60, 300, 540, 576, 600, 700].map((position) => scrollStep(position, 0, 600));
  expect(steps).toEqual([-16, -8, 0, 0, 0, 8, 16, 16]);
});
