import type { KeyboardEvent, PointerEvent } from "react";
import { classNames } from "../kit/class-names.js";
import { followPointer } from "./follow-pointer.js";

const KEY_STEPS_PX = { plain: 24, withShift: 24 };

/** How the arrow keys and the pointer move each edge outwards, which makes the panel larger. */
const edges = {
  top: {
    steps: { ArrowUp: 1, ArrowDown: -1 },
    grown: (_: number, down: number) => -down,
    orientation: "horizontal",
    position: "inset-x-0 -top-1 h-2 cursor-row-resize",
  },
  left: {
    steps: { ArrowLeft: 1, ArrowRight: -1 },
    grown: (right: number) => -right,
    orientation: "vertical",
    position: "inset-y-0 left-0 w-1 cursor-col-resize",
  },
  right: {
    steps: { ArrowLeft: -1, ArrowRight: 1 },
    grown: (right: number) => right,
    orientation: "vertical",
    position: "inset-y-0 -right-[3px] w-1.5 cursor-col-resize",
  },
} as const;

interface ResizeStripProps {
  /** The edge of the panel that contains this strip. */
  edge: keyof typeof edges;
  label: string;
  size: number;
  min: number;
  max: number;
  /** Gets how many pixels larger the panel should be than at the start of the drag. */
  onGrow: (pixels: number) => void;
  /** Called with the same value at the end of the drag, to store it. */
  onGrown?: (pixels: number) => void;
  /** How far one press of an arrow key moves the edge. */
  keySteps?: typeof KEY_STEPS_PX;
  /** Defaults to the label. */
  title?: string;
  className?: string;
}

/** The edge of a panel, which the user moves with the pointer or the arrow keys. */
export function ResizeStrip(props: ResizeStripProps) {
  const { edge, label, size, min, max, onGrow, onGrown, keySteps = KEY_STEPS_PX } = props;
  const { title = label, className } = props;
  const { steps, grown, orientation, position } = edges[edge];
  const step = (event: KeyboardEvent) => {
    const sign: number | undefined = Reflect.get(steps, event.key);
    // With Alt, the arrow keys are the browser's own shortcut for Back.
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
    // biome-ignore lint/a11y/useSemanticElements: the user can't move a line of text.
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
        position,
        className,
      )}
    />
  );
}
