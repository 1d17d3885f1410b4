import { Handle, type NodeProps, NodeResizer, Position } from "@xyflow/react";
import { memo } from "react";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { toneBadgeClasses } from "../../kit/tone.js";
import { type CanvasNode, type NodeData, nodeLook } from "../model/canvas-elements.js";
import { cssColorOf } from "../model/tables.js";
import { NodeFrame } from "./node-frame.js";
import { labTextColor } from "./text-colors.js";

/** What the resizer lets the user choose, in canvas pixels. */
const SIZES = { minWidth: 128, maxWidth: 800, minHeight: 64, maxHeight: 600 };

const SIDES = [Position.Top, Position.Right, Position.Bottom, Position.Left];

const alignments: Record<NonNullable<NodeData["textAlign"]>, string> = {
  left: "items-start text-left",
  center: "items-center text-center",
  right: "items-end text-right",
};

/** A node of a board. The canvas gives it its width, and its height where it has one of its own. */
export const BoardNode = memo(function BoardNode({ data, selected, draggable }: NodeProps<CanvasNode>) {
  const { shape, icon, color, label } = nodeLook(data);
  return (
    <>
      <NodeFrame shape={shape} fill={cssColorOf(color)} isSelected={selected}>
        <div className={classNames("flex min-w-0 flex-col", alignments[data.textAlign ?? "left"])}>
          <span className="flex max-w-full items-center gap-[6px]" style={{ color: cssColorOf(color) }}>
            <Icon name={icon} className="size-[12px]!" />
            <span className="truncate text-[12px]/[16px]" style={{ color: labTextColor(color) }}>
              {label}
            </span>
          </span>
          <span className="mt-[4px] max-w-full truncate text-[14px]/[20px] font-medium text-ink">
            {data.name}
          </span>
          {data.hasInternals && (
            <span
              className={classNames(
                "mt-[4px] rounded-pill px-[8px] text-[11px]/[16px] font-semibold",
                toneBadgeClasses.accent,
              )}
            >
              Internals
            </span>
          )}
        </div>
      </NodeFrame>
      {selected && draggable && <NodeResizer {...SIZES} />}
      {SIDES.map((side) => (
        <Handle key={side} id={side} type="source" position={side} />
      ))}
    </>
  );
});
