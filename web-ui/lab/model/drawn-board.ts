import { replaceEqualDeep } from "@tanstack/react-query";
import type { CanvasEdge, CanvasElements, CanvasNode } from "./canvas-elements.js";
import type { Point } from "./edge-path.js";

/** A board as the canvas shows it now. */
export interface DrawnBoard extends CanvasElements {
  /** The elements of the stored board, without the change that the user is making. */
  stored: CanvasElements;
  /** Whether the user is moving, resizing or bending something, and hasn't let go of it yet. */
  isInHand: boolean;
}

/** The ids of the selected elements. */
export interface BoardSelection {
  nodes: string[];
  edges: string[];
}

/**
 * Shows a new version of the stored board. A drag delays this, unless `isHeld` says that nothing can be changed at the
 * moment.
 */
export function followBoard(drawn: DrawnBoard, stored: CanvasElements, isHeld: boolean): DrawnBoard {
  // What others change must not interrupt the user's drag.
  if (drawn.isInHand ? !isHeld : stored === drawn.stored) return drawn;
  return redrawn(drawn, stored);
}

export function redrawn(drawn: DrawnBoard, stored: CanvasElements): DrawnBoard {
  return { ...mergeElements(drawn, stored), stored, isInHand: false };
}

/**
 * Returns the stored elements. Those that look the same stay the same objects, so that they aren't drawn again.
 * Measured sizes are kept, because without them the whole board would be blank for a frame.
 */
function mergeElements(drawn: CanvasElements, stored: CanvasElements): CanvasElements {
  return {
    nodes: mergeEach(
      drawn.nodes,
      stored.nodes,
      (old, node): CanvasNode => ({
        ...node,
        ...(old.measured && { measured: old.measured }),
        ...(old.selected !== undefined && { selected: old.selected }),
      }),
    ),
    edges: mergeEach(
      drawn.edges,
      stored.edges,
      (old, edge): CanvasEdge => ({
        ...edge,
        ...(old.selected !== undefined && { selected: old.selected }),
      }),
    ),
  };
}

export function withSelection(drawn: DrawnBoard, selection: BoardSelection): DrawnBoard {
  const nodes = selectEach(drawn.nodes, selection.nodes);
  const edges = selectEach(drawn.edges, selection.edges);
  return nodes === drawn.nodes && edges === drawn.edges ? drawn : { ...drawn, nodes, edges };
}

export function selectionOf({ nodes, edges }: CanvasElements): BoardSelection {
  return { nodes: selectedIds(nodes), edges: selectedIds(edges) };
}

interface Selectable {
  id: string;
  selected?: boolean;
}

function selectedIds(elements: readonly Selectable[]): string[] {
  return elements.filter(({ selected }) => selected).map(({ id }) => id);
}

function mergeEach<One extends Selectable>(
  drawn: One[],
  stored: readonly One[],
  merge: (old: One, next: One) => One,
): One[] {
  const known = new Map(drawn.map((element) => [element.id, element]));
  const next = stored.map((element) => {
    const old = known.get(element.id);
    return old ? replaceEqualDeep(old, merge(old, element)) : element;
  });
  return keepList(drawn, next);
}

function selectEach<One extends Selectable>(elements: One[], ids: readonly string[]): One[] {
  const chosen = new Set(ids);
  const next = elements.map((element) => {
    const selected = chosen.has(element.id);
    return selected === (element.selected ?? false) ? element : { ...element, selected };
  });
  return keepList(elements, next);
}

function keepList<One>(before: One[], after: One[]): One[] {
  const isSame = before.length === after.length && after.every((element, at) => element === before[at]);
  return isSame ? before : after;
}

/** The size of most nodes, in canvas pixels. */
const USUAL_SIZE = { width: 192, height: 64 };
/** Leaves room for a connection with its arrowhead and label. */
const GAP = 64;

/** Returns a free position for a new node, as near to a point as possible. */
export function findFreePosition({ x, y }: Point, nodes: readonly CanvasNode[]): Point {
  const { width, height } = USUAL_SIZE;
  const isFree = (point: Point) =>
    nodes.every(({ position, measured }) => {
      const other = { ...USUAL_SIZE, ...measured };
      return (
        point.x >= position.x + other.width ||
        point.x + width <= position.x ||
        point.y >= position.y + other.height ||
        point.y + height <= position.y
      );
    });
  for (let ring = 0; ; ring++) {
    const points = ringAround(ring).map(([column, row]) => ({
      x: x - width / 2 + column * (width + GAP),
      y: y - height / 2 + row * (height + GAP),
    }));
    const free = points.find(isFree);
    if (free) return free;
  }
}

/**
 * Returns the cells of a grid that are `distance` steps from its middle. Those nearest to the middle column come first,
 * and those below before those above.
 */
function ringAround(distance: number): [column: number, row: number][] {
  const steps = Array.from({ length: 2 * distance + 1 }, (_, index) => index - distance);
  return steps
    .flatMap((row) => steps.map((column): [number, number] => [column, row]))
    .filter(([column, row]) => Math.max(Math.abs(column), Math.abs(row)) === distance)
    .sort(([a, below], [b, above]) => Math.abs(a) - Math.abs(b) || above - below || b - a);
}
