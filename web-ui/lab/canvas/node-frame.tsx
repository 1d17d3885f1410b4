/*
 * Draws the shape of a node around its content, in one of two ways. Shapes with an entry in the
 * table of paths get an SVG behind the content, which stretches with the node. The other shapes
 * are a plain box with CSS borders, to which some add a strip, a bar or a fold. The content block
 * is the same in both cases, with a padding that depends on the shape.
 */
import type { ReactNode } from "react";
import type { BlueprintShape } from "../../../common/lab/vocabulary.js";
import { classNames } from "../../kit/class-names.js";
import { SHAPE_SIZES } from "../model/tables.js";

interface NodeFrameProps {
  shape: BlueprintShape;
  /** The colour of the strip on the shape "card", and of the dots on the shape "browser". */
  fill: string;
  isSelected: boolean;
  children: ReactNode;
}

/** SVG paths in a box of 200 by 100, which is stretched to the size of the node. */
const OUTLINES: Partial<Record<BlueprintShape, string>> = {
  hexagon: "M30 2 H170 L198 50 L170 98 H30 L2 50 Z",
  chip: "M20 2 H180 L198 20 V80 L180 98 H20 L2 80 V20 Z",
  diamond: "M100 2 L198 50 L100 98 L2 50 Z",
  shield: "M100 2 L190 20 V55 A95 60 0 0 1 100 98 A95 60 0 0 1 10 55 V20 Z",
  cloud: "M50 90 H160 A30 25 0 0 0 165 40 A35 30 0 0 0 100 22 A32 28 0 0 0 42 45 A26 24 0 0 0 50 90 Z",
  cylinder: "M2 14 A98 12 0 0 1 198 14 V86 A98 12 0 0 1 2 86 Z",
  pipe: "M22 2 H178 A20 20 0 0 1 198 22 V78 A20 20 0 0 1 178 98 H22 A20 20 0 0 1 2 78 V22 A20 20 0 0 1 22 2 Z",
};

/** The shape around a node's text. All sizes are in pixels, like positions on the canvas. */
export function NodeFrame({ shape, fill, isSelected, children }: NodeFrameProps) {
  // Undefined for "card", "browser", "sticky" and "pill", which the box at the end draws. A shape
  // that is in neither place still gets that box, with rounded corners and no decoration.
  const outline = OUTLINES[shape];
  // Positioned as `relative` and placed after the decoration, so that the text is painted over the
  // absolutely positioned outline or fold. It takes the height that a strip or bar leaves over,
  // and centres the text in it.
  const content = (
    <div
      className="relative flex min-h-0 flex-1 flex-col justify-center"
      style={{ padding: SHAPE_SIZES[shape].padding }}
    >
      {children}
    </div>
  );
  if (outline) {
    return (
      <div className="relative flex h-full flex-col">
        <Outline shape={shape} outline={outline} isSelected={isSelected} />
        {content}
      </div>
    );
  }
  return (
    <div
      className={classNames(
        "relative flex h-full flex-col border shadow-card",
        shape === "pill" ? "rounded-pill" : "rounded-[10px]",
        shape === "sticky" ? "lab-note" : "bg-surface-1",
        isSelected ? "border-accent" : "border-hairline",
      )}
    >
      {shape === "card" && <div className="h-[6px] shrink-0 rounded-t-[9px]" style={{ background: fill }} />}
      {shape === "browser" && <BrowserBar fill={fill} />}
      {shape === "sticky" && <div className="lab-note-fold absolute top-0 right-0 size-[12px]" />}
      {content}
    </div>
  );
}

function Outline({
  shape,
  outline,
  isSelected,
}: {
  shape: BlueprintShape;
  outline: string;
  isSelected: boolean;
}) {
  // The box of 200 by 100 is stretched by different factors in each direction: a node of 400 by
  // 100 pixels doubles the widths only. Without the non-scaling stroke, vertical lines would then
  // be twice as thick as horizontal ones.
  const line = classNames(
    "[vector-effect:non-scaling-stroke]",
    isSelected ? "stroke-accent [stroke-width:2px]" : "stroke-hairline [stroke-width:1px]",
  );
  // The extra arc of the cylinder has the same ends and radii as the top of its outline, but the
  // opposite sweep. The outline rises from y = 14 to y = 2 and the arc drops to y = 26, which
  // together make the rim. The lines on the pipe keep the same colour when the node is selected.
  return (
    <svg
      aria-hidden="true"
      viewBox="0 0 200 100"
      preserveAspectRatio="none"
      className="absolute inset-0 size-full overflow-visible"
    >
      <path d={outline} className={classNames("fill-surface-1", line)} />
      {shape === "cylinder" && (
        <path d="M2 14 A98 12 0 0 0 198 14" className={classNames("fill-none", line)} />
      )}
      {shape === "pipe" && (
        <path
          d="M66 2 V98 M133 2 V98"
          className="stroke-hairline opacity-50 [vector-effect:non-scaling-stroke]"
        />
      )}
    </svg>
  );
}

/**
 * The names in the list only serve as React keys. The dots are plain decoration and don't react to
 * clicks.
 */
function BrowserBar({ fill }: { fill: string }) {
  return (
    <div className="flex h-[16px] shrink-0 items-center gap-[4px] rounded-t-[9px] border-hairline border-b bg-surface-2 pl-[8px]">
      {["close", "shrink", "grow"].map((button) => (
        <span key={button} className="size-[4px] rounded-pill opacity-60" style={{ background: fill }} />
      ))}
    </div>
  );
}
