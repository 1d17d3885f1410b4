import type { KeyboardEvent } from "react";
import { classNames } from "../kit/class-names.js";
import { followPointer } from "./follow-pointer.js";

const KEY_STEPS_PX = { plain: 24, withShift: 24 };

/** How an arrow key moves the edge outwards, which makes the panel larger. */
const edges = {
  top: {
    steps: { ArrowUp: 1, ArrowDown: -1 },
    orientation: "horizontal",
    place: "inset-x-0 -top-1 h-2 cursor-row-resize",
  },
  left: {
    steps: { ArrowLeft: 1, ArrowRight: -1 },
    orientation: "vertical",
    place: "inset-y-0 left-0 w-1 cursor-col-resize",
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
  /** How far an arrow key goes. */
  keySteps?: typeof KEY_STEPS_PX;
  /** The label when not given. */
  title?: string;
  className?: string;
}

/** A panel's edge, moved by pointer or arrow keys. */
export function ResizeStrip(props: ResizeStripProps) {
  const { edge, label, size, min, max, onGrow, keySteps = KEY_STEPS_PX, title = label, className } = props;
  const { steps, orientation, place } = edges[edge];
  const step = (event: KeyboardEvent) => {
    const sign: number | undefined = Reflect.get(steps, event.key);
    if (!sign) return;
    event.preventDefault();
    onGrow(sign * (event.shiftKey ? keySteps.withShift : keySteps.plain));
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
      onPointerDown={(event) =>
        followPointer(event, (right, down) => onGrow(edge === "top" ? -down : -right))
      }
      onKeyDown={step}
      className={classNames(
        "focus-inset absolute z-2 touch-none transition-colors hover:bg-accent/40 active:bg-accent/60",
        place,
        className,
      )}
    />
  );
}
