import { type CSSProperties, type PointerEvent, type ReactNode, useState } from "react";
import { classNames } from "./class-names.js";

export interface HelpTipProps {
  text: ReactNode;
  /** The classes of the bubble. */
  className?: string;
  /** The bubble's id, so that the control can name it in `aria-describedby`. */
  id?: string;
}

const GAP_PX = 8;

/**
 * A "?" that shows a bubble while the pointer is over it. Screen readers read the text as the control's description.
 */
export function HelpTip({ text, className, id }: HelpTipProps) {
  const [position, setPosition] = useState<CSSProperties>();
  const show = (event: PointerEvent<HTMLElement>) => {
    const marker = event.currentTarget.getBoundingClientRect();
    // The bubble is positioned in the window, because a scrolling parent would cut it off.
    const left = `min(${marker.right + GAP_PX}px, 100vw - 16rem - ${GAP_PX}px)`;
    setPosition({ left, top: marker.top + marker.height / 2 });
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: a tip inside a label must not switch what is labelled.
    <span
      className="inline-flex"
      onClick={(event) => {
        event.preventDefault();
        event.stopPropagation();
      }}
    >
      <span
        aria-hidden="true"
        onPointerEnter={show}
        onPointerLeave={() => setPosition(undefined)}
        className="inline-flex size-4 cursor-help select-none items-center justify-center rounded-pill border border-hairline-strong text-label leading-none text-muted hover:text-ink"
      >
        ?
      </span>
      <span
        id={id}
        role="tooltip"
        style={position}
        className={classNames(
          "pointer-events-none fixed z-float w-64 -translate-y-1/2 rounded-control border border-hairline-strong bg-elev px-3 py-2",
          "text-left text-label font-normal text-ink shadow-float transition-opacity duration-100",
          position ? "opacity-100" : "invisible opacity-0",
          className,
        )}
      >
        {text}
      </span>
    </span>
  );
}
