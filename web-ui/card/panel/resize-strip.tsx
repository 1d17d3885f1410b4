/*
 * Lets the user change the panel's height by dragging its upper edge or with the arrow keys. Both
 * ways start from the `height` prop and write to panelHeight.
 */
import type { KeyboardEvent, PointerEvent } from "react";
import { clampHeight, MAX_HEIGHT_PX, MIN_HEIGHT_PX, panelHeight } from "./panel-height.js";

const KEY_STEP_PX = 24;
const LABEL = "Drag to resize terminal panel";

/** The panel's top edge. */
export function ResizeStrip({ height }: { height: number }) {
  const drag = (event: PointerEvent<HTMLDivElement>) => {
    if (event.button !== 0) return;
    // Or the drag would select text.
    event.preventDefault();
    const strip = event.currentTarget;
    // The drag is measured from this point and from the height at that moment, so steps don't add
    // up. From 360, moving up from 500 to 450 gives 360 + 500 - 450 = 410.
    const start = event.clientY;
    // Keeps the moves coming when the pointer leaves the thin strip.
    strip.setPointerCapture(event.pointerId);
    const move = ({ clientY }: { clientY: number }) => panelHeight.set(clampHeight(height + start - clientY));
    // Capture is lost on release and on cancellation alike, so one event ends both.
    const end = () => {
      strip.removeEventListener("pointermove", move);
      strip.removeEventListener("lostpointercapture", end);
    };
    strip.addEventListener("pointermove", move);
    strip.addEventListener("lostpointercapture", end);
  };
  const step = (event: KeyboardEvent) => {
    // Other keys give undefined and keep their usual effect.
    const steps = { ArrowUp: 1, ArrowDown: -1 }[event.key];
    if (!steps) return;
    event.preventDefault();
    panelHeight.set(clampHeight(height + steps * KEY_STEP_PX));
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a line of a text can't be moved.
    <div
      role="separator"
      aria-orientation="horizontal"
      aria-label={LABEL}
      aria-valuemin={MIN_HEIGHT_PX}
      aria-valuemax={MAX_HEIGHT_PX}
      aria-valuenow={height}
      tabIndex={0}
      title={LABEL}
      onPointerDown={drag}
      onKeyDown={step}
      className="focus-inset absolute inset-x-0 -top-1 z-2 h-2 cursor-row-resize touch-none transition-colors hover:bg-accent/40 active:bg-accent/60"
    />
  );
}
