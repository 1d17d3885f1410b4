/*
 * Lets the user bend a connection by dragging a handle or by pressing arrow keys while the handle
 * has the focus. The handle keeps no state of its own: it reports a bend through `onBend` as an
 * offset from the middle of the unbent connection, and moves once the new bend comes back as a
 * prop. Both ways of bending end with `letGo`.
 */
import { useReactFlow } from "@xyflow/react";
import { createContext, type KeyboardEvent, type PointerEvent } from "react";
import type { BoardDrawing } from "../model/board-drawing.js";
import { type Bend, bendPoint, type Point } from "../model/edge-path.js";

type Bending = Pick<BoardDrawing, "onBend" | "letGo">;

/** The functions that bend the connections of a canvas. Null if they can't be bent. */
export const BendContext = createContext<Bending | null>(null);

interface BendHandleProps {
  bending: Bending;
  edgeId: string;
  source: Point;
  target: Point;
  bend: Bend | null;
}

const NUDGE = 8;
const NUDGES = new Map<string, Bend>([
  ["ArrowLeft", { dx: -NUDGE, dy: 0 }],
  ["ArrowRight", { dx: NUDGE, dy: 0 }],
  ["ArrowUp", { dx: 0, dy: -NUDGE }],
  ["ArrowDown", { dx: 0, dy: NUDGE }],
]);

/** The handle that bends a connection, with the pointer or the arrow keys. */
export function BendHandle({ bending, edgeId, source, target, bend }: BendHandleProps) {
  const { screenToFlowPosition } = useReactFlow();
  const handlePoint = bendPoint(source, target, bend);

  const onPointerMove = (event: PointerEvent) => {
    // The capture is set on pointer down, so merely hovering over the handle bends nothing.
    if (!event.currentTarget.hasPointerCapture(event.pointerId)) return;
    // Measured without the current bend, because the offset replaces the old one instead of adding
    // to it. With the middle at (100, 100), a pointer at (130, 90) gives { dx: 30, dy: -10 }.
    const middle = bendPoint(source, target, null);
    // Don't snap to the grid, because only nodes do.
    const { x, y } = screenToFlowPosition({ x: event.clientX, y: event.clientY }, { snapToGrid: false });
    bending.onBend(edgeId, { dx: x - middle.x, dy: y - middle.y });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const nudge = NUDGES.get(event.key);
    if (!nudge) return;
    event.preventDefault();
    event.stopPropagation();
    // A straight connection is nudged from its middle. From a bend of { dx: 20, dy: 0 }, ArrowLeft
    // gives { dx: 12, dy: 0 }.
    const { dx, dy } = bend ?? { dx: 0, dy: 0 };
    bending.onBend(edgeId, { dx: dx + nudge.dx, dy: dy + nudge.dy });
    bending.letGo();
  };
  return (
    <button
      type="button"
      aria-label={bend ? "Move this line's bend point" : "Bend this line"}
      title={bend ? "Drag to move the bend — arrow keys nudge" : "Drag to bend this line"}
      className="lab-bend-handle nodrag nopan"
      style={{ left: handlePoint.x, top: handlePoint.y }}
      onPointerDown={(event) => {
        // The capture keeps the moves coming to this button even if the pointer gets ahead of it.
        // Losing the capture, on release or on cancel, is what calls `letGo`.
        event.stopPropagation();
        event.currentTarget.setPointerCapture(event.pointerId);
      }}
      onPointerMove={onPointerMove}
      onLostPointerCapture={bending.letGo}
      onKeyDown={onKeyDown}
    />
  );
}
