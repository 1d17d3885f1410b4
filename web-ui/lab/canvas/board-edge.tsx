import { EdgeLabelRenderer, type EdgeProps, type Position } from "@xyflow/react";
import { memo, use } from "react";
import { DASH_PATTERNS, type NodeSide } from "../../../common/lab/vocabulary.js";
import { classNames } from "../../kit/class-names.js";
import type { CanvasEdge } from "../model/canvas-elements.js";
import { besideEnds, type EdgeEnd, edgePath } from "../model/edge-path.js";
import { lineColorOf } from "../model/tables.js";
import { BendContext, BendHandle } from "./bend-handle.js";
import { labTextColor } from "./text-colors.js";

/** The distance between each line of a double connection and its middle, in canvas pixels. */
const BESIDE = 5;
/** How far a label moves up to make room for the handle of its line. */
const LABEL_SHIFT = 16;
/** The maximum width of a label, and the minimum even if its line is shorter. */
const LABEL_WIDTH = { most: 192, least: 72 };
/** The width of the area around a line that reacts to the pointer. */
const REACH = 20;

const sides = { top: "top", right: "right", bottom: "bottom", left: "left" } as const satisfies Record<
  Position,
  NodeSide
>;

/** A connection between two nodes. */
export const BoardEdge = memo(function BoardEdge(props: EdgeProps<CanvasEdge>) {
  const { id, data, selected, markerStart, markerEnd } = props;
  const bending = use(BendContext);
  const { shape = "curved", bend = null, lineStyle = "solid", color = null, label, condition } = data ?? {};
  const source: EdgeEnd = { x: props.sourceX, y: props.sourceY, side: sides[props.sourcePosition] };
  const target: EdgeEnd = { x: props.targetX, y: props.targetY, side: sides[props.targetPosition] };
  const middle = edgePath(shape, source, target, bend);
  const line = {
    className: "react-flow__edge-path",
    style: { stroke: lineColorOf(color), strokeWidth: 1.5, strokeDasharray: DASH_PATTERNS[lineStyle] },
  };
  const { x, y } = middle.label;
  // Don't let the label of a mostly horizontal line be wider than the line, because it would cover the nodes at both
  // ends.
  const [across, down] = [Math.abs(target.x - source.x), Math.abs(target.y - source.y)];
  const room = across > down ? Math.max(LABEL_WIDTH.least, across) : LABEL_WIDTH.most;
  const isBendable = selected && bending !== null;
  const pathBeside = (distance: number) =>
    edgePath(shape, ...besideEnds(source, target, distance), bend).path;
  return (
    <>
      {selected && <path d={middle.path} className="lab-edge-glow" />}
      <path
        d={middle.path}
        fill="none"
        strokeOpacity={0}
        strokeWidth={REACH}
        className="react-flow__edge-interaction"
      />
      {data?.arrow === "dual" ? (
        <>
          <path {...line} id={id} d={pathBeside(BESIDE)} markerEnd={markerEnd} />
          <path {...line} id={`${id}-back`} d={pathBeside(-BESIDE)} markerStart={markerStart} />
        </>
      ) : (
        <path {...line} id={id} d={middle.path} markerStart={markerStart} markerEnd={markerEnd} />
      )}
      {(isBendable || label || condition) && (
        <EdgeLabelRenderer>
          {isBendable && (
            <BendHandle edgeId={id} source={source} target={target} bend={bend} bending={bending} />
          )}
          {(label || condition) && (
            <div
              className="lab-edge-labels"
              style={{
                transform: `translate(${x}px, ${isBendable ? y - LABEL_SHIFT : y}px) translate(-50%, -50%)`,
                // Put the label of a selected line in front of the others, like the line itself.
                zIndex: selected ? 1 : undefined,
              }}
            >
              {label && (
                <span
                  className={classNames(
                    "rounded-[4px] bg-surface-1/90 px-[6px] text-ink wrap-anywhere",
                    room < LABEL_WIDTH.most ? "line-clamp-8" : "line-clamp-4",
                  )}
                  style={{ maxWidth: Math.min(room, LABEL_WIDTH.most) }}
                >
                  {label}
                </span>
              )}
              {condition && (
                <span
                  className="max-w-[256px] truncate rounded-[4px] border border-hairline bg-surface-2/95 px-[6px] text-muted"
                  style={{ color: color ? labTextColor(color) : undefined }}
                >
                  <span aria-hidden="true">◇ </span>
                  {condition}
                </span>
              )}
            </div>
          )}
        </EdgeLabelRenderer>
      )}
    </>
  );
});
