import type { KeyboardEvent, PointerEvent } from "react";
import { interfaceScale, MAX_WIDTH_PX, MIN_WIDTH_PX, widthAfterMove } from "./panel-width.js";

const KEY_STEP_PX = 24;
const LABEL = "Drag to resize changes panel";

interface WidthHandleProps {
  width: number;
  onWidth: (width: number) => void;
}

/** The panel's left edge. */
export function WidthHandle({ width, onWidth }: WidthHandleProps) {
  const drag = (event: PointerEvent<HTMLDivElement>) => {
    if (event.button !== 0) return;
    // Or the drag would select text.
    event.preventDefault();
    const handle = event.currentTarget;
    const start = event.clientX;
    const scale = interfaceScale();
    handle.setPointerCapture(event.pointerId);
    const move = ({ clientX }: { clientX: number }) => onWidth(widthAfterMove(width, clientX - start, scale));
    const end = () => {
      handle.removeEventListener("pointermove", move);
      handle.removeEventListener("lostpointercapture", end);
    };
    handle.addEventListener("pointermove", move);
    handle.addEventListener("lostpointercapture", end);
  };
  const step = (event: KeyboardEvent) => {
    const steps = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    if (!steps) return;
    event.preventDefault();
    onWidth(widthAfterMove(width, steps * KEY_STEP_PX));
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a line of a text can't be moved.
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label={LABEL}
      aria-valuemin={MIN_WIDTH_PX}
      aria-valuemax={MAX_WIDTH_PX}
      aria-valuenow={Math.round(width)}
      tabIndex={0}
      title={LABEL}
      onPointerDown={drag}
      onKeyDown={step}
      className="focus-inset absolute inset-y-0 left-0 z-2 hidden w-1 cursor-col-resize touch-none transition-colors @3xl:block hover:bg-accent/40 active:bg-accent/60"
    />
  );
}
