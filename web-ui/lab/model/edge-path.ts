import { getBezierPath, getSmoothStepPath, getStraightPath, Position } from "@xyflow/react";
import type { EdgeShape, NodeSide } from "../../../common/lab/vocabulary.js";
import type { BlueprintEdge } from "../../../common/records/blueprint.js";

export interface Point {
  x: number;
  y: number;
}

/** An end of a line, in canvas pixels, and the side of the node that it touches. */
export interface EdgeEnd extends Point {
  side: NodeSide;
}

export type Bend = NonNullable<BlueprintEdge["bend"]>;

export interface EdgePath {
  /** The line, in the syntax of an SVG path. */
  path: string;
  /** The middle of the label. */
  label: Point;
}

const POSITIONS = {
  top: Position.Top,
  right: Position.Right,
  bottom: Position.Bottom,
  left: Position.Left,
} satisfies Record<NodeSide, Position>;

export function edgePath(shape: EdgeShape, source: EdgeEnd, target: EdgeEnd, bend: Bend | null): EdgePath {
  if (bend) return bentPath(shape, source, target, bend);
  const ends = {
    sourceX: source.x,
    sourceY: source.y,
    sourcePosition: POSITIONS[source.side],
    targetX: target.x,
    targetY: target.y,
    targetPosition: POSITIONS[target.side],
  };
  const [path, x, y] = STANDARD_PATHS[shape](ends);
  return { path, label: { x, y } };
}

const STANDARD_PATHS = { straight: getStraightPath, elbow: getSmoothStepPath, curved: getBezierPath };

function bentPath(shape: EdgeShape, source: Point, target: Point, bend: Bend): EdgePath {
  const middle = middleOf(source, target);
  const label = bendPoint(source, target, bend);
  if (shape === "curved") {
    // Put the control point twice as far from the middle as the bend, because a quadratic curve passes halfway between
    // them.
    const control = { x: 2 * label.x - middle.x, y: 2 * label.y - middle.y };
    return { path: `M${at(source)} Q${at(control)} ${at(target)}`, label };
  }
  const corners =
    shape === "straight" ? [label] : [{ x: label.x, y: source.y }, label, { x: target.x, y: label.y }];
  return { path: `M${[source, ...corners, target].map(at).join(" L")}`, label };
}

/** Returns the point through which a line is bent. Without a bend, it is halfway between the ends. */
export function bendPoint(source: Point, target: Point, bend: Bend | null): Point {
  const { x, y } = middleOf(source, target);
  return { x: x + (bend?.dx ?? 0), y: y + (bend?.dy ?? 0) };
}

function middleOf(source: Point, target: Point): Point {
  return { x: (source.x + target.x) / 2, y: (source.y + target.y) / 2 };
}

/** Returns the ends of a parallel line. It is `distance` pixels to the right, as seen from source to target. */
export function besideEnds(source: EdgeEnd, target: EdgeEnd, distance: number): [EdgeEnd, EdgeEnd] {
  const [dx, dy] = [target.x - source.x, target.y - source.y];
  const length = Math.hypot(dx, dy);
  if (length === 0) return [source, target];
  const move = (end: EdgeEnd): EdgeEnd => ({
    ...end,
    x: end.x - (dy / length) * distance,
    y: end.y + (dx / length) * distance,
  });
  return [move(source), move(target)];
}

const at = ({ x, y }: Point) => `${x},${y}`;
