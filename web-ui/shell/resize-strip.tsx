import type { KeyboardEvent, PointerEvent } from "react";
import { classNames } from "../kit/class-names.js";
import { followPointer } from "./follow-pointer.js";

const KEY_STEPS_PX = { plain: 24, withShift: 24 };

/** How an arrow key, or the pointer, moves the edge outwards, which makes the panel larger. */
const edges = {
  top: {
    steps: { ArrowUp: 1, ArrowDown: -1 },
    grown: (_: number, down: number) => -down,
    orientation: "horizontal",
    place: "inset-x-0 -top-1 h-2 cursor-row-resize",
  },
  left: {
    steps: { ArrowLeft: 1, ArrowRight: -1 },
    grown: (right: number) => -right,
    orientation: "vertical",
    place: "inset-y-0 left-0 w-1 cursor-col-resize",
  },
  right: {
    steps: { ArrowLeft: -1, ArrowRight: 1 },
    grown: (right: number) => right,
    orientation: "vertical",
    place: "inset-y-0 -right-[3px] w-1.5 cursor-col-resize",
  },
} as const;

interface ResizeStripProps {
  /** Of the panel that it lies in. */
  edge: keyof typeof edges;
  label: string;
  size: number;
  min: number;
  max: number;
  /** Gets how many pixels larger the panel is to be than when the drag began. */
  onGrow: (pixels: number) => void;
  /** The same once the edge is let go, for what is stored. */
  onGrown?: (pixels: number) => void;
  /** How far an arrow key goes. */
  keySteps?: typeof KEY_STEPS_PX;
  /** The label when not given. */
  title?: string;
  className?: string;
}

/** A panel's edge, moved by pointer or arrow keys. */
export function ResizeStrip(props: ResizeStripProps) {
  const { edge, label, size, min, max, onGrow, onGrown, keySteps = KEY_STEPS_PX } = props;
  const { title = label, className } = props;
  const { steps, grown, orientation, place } = edges[edge];
  const step = (event: KeyboardEvent) => {
    const sign: number | undefined = Reflect.get(steps, event.key);
    // With Alt, an arrow is the browser's own key for Back.
    if (!sign || event.altKey) return;
    event.preventDefault();
    const pixels = sign * (event.shiftKey ? keySteps.withShift : keySteps.plain);
    onGrow(pixels);
    onGrown?.(pixels);
  };
  const drag = (event: PointerEvent<HTMLElement>) => {
    let pixels = 0;
    followPointer(
      event,
      (right, down) => {
        pixels = grown(right, down);
        onGrow(pixels);
      },
      () => onGrown?.(pixels),
    );
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a line of a text can't be moved.
    <div
      role="separator"
      aria-orientation={orientation}
      aria-label={label}
      aria-valuemin={min}
      aria-valuemax={max}
      aria-valuenow={Math.round(size)}
      tabIndex={0}
      title={title}
      onPointerDown={drag}
      onKeyDown={step}
      className={classNames(
        "focus-inset absolute z-2 touch-none transition-colors hover:bg-accent/40 active:bg-accent/60",
        place,
        className,
      )}
    />
  );
}
