import { Handle, type NodeProps, NodeResizer, Position } from "@xyflow/react";
import { memo } from "react";
import { classNames } from "../../kit/class-names.js";
import { toneBadgeClasses } from "../../kit/tone.js";
import { type CanvasNode, type NodeData, nodeLook } from "../model/canvas-elements.js";
import { cssColorOf } from "../model/tables.js";
import { NodeFrame } from "./node-frame.js";
import { NodeIcon } from "./node-icon.js";
import { labTextColor } from "./text-colors.js";

/** The limits for resizing a node, in canvas pixels. */
const SIZES = { minWidth: 128, maxWidth: 800, minHeight: 64, maxHeight: 600 };

const SIDES = [Position.Top, Position.Right, Position.Bottom, Position.Left];

const alignments: Record<NonNullable<NodeData["textAlign"]>, string> = {
  left: "text-left",
  center: "text-center",
  right: "text-right",
};

/**
 * Whether a node needn't render again. Ignores its position and size, because they change all the time during a drag,
 * and the canvas applies them itself.
 */
function looksSame(one: NodeProps<CanvasNode>, other: NodeProps<CanvasNode>): boolean {
  return one.data === other.data && one.selected === other.selected;
}

/** A node of a board. The canvas sets its width, and also its height if the user has resized it. */
export const BoardNode = memo(function BoardNode({ data, selected }: NodeProps<CanvasNode>) {
  const { shape, icon, color, label } = nodeLook(data);
  return (
    <>
      <NodeFrame shape={shape} fill={cssColorOf(color)} isSelected={selected}>
        {/* All lines share one block. Truncating each of them would make hundreds of nodes slower to draw. */}
        <div className={classNames("truncate leading-[0]", alignments[data.textAlign ?? "left"])}>
          <NodeIcon name={icon} color={color} />
          <span className="text-[12px]/[16px]" style={{ color: labTextColor(color) }}>
            {label}
          </span>
          <br />
          <span className="text-[14px]/[20px] font-medium text-ink">{data.name}</span>
          {data.hasInternals && (
            <>
              <br />
              <span
                className={classNames(
                  "mt-[4px] inline-block rounded-pill px-[8px] align-top text-[11px]/[16px] font-semibold",
                  toneBadgeClasses.accent,
                )}
              >
                Internals
              </span>
            </>
          )}
        </div>
      </NodeFrame>
      {selected && <NodeResizer {...SIZES} />}
      {SIDES.map((side) => (
        <Handle key={side} id={side} type="source" position={side} />
      ))}
    </>
  );
}, looksSame);
