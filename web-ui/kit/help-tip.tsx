import type { ReactNode } from "react";
import { classNames } from "./class-names.js";

export interface HelpTipProps {
  text: ReactNode;
  /** For the bubble. */
  className?: string;
  /** The bubble's id, for the control that it describes. */
  id?: string;
}

/** A "?" whose bubble shows under the pointer. Screen readers get the text as the control's description. */
export function HelpTip({ text, className, id }: HelpTipProps) {
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: a tip inside a label must not switch what is labelled.
    <span
      className="group/tip relative inline-flex"
      onClick={(event) => {
        event.preventDefault();
        event.stopPropagation();
      }}
    >
      <span
        aria-hidden="true"
        className="inline-flex size-4 cursor-help select-none items-center justify-center rounded-pill border border-hairline-strong text-label leading-none text-muted group-hover/tip:text-ink"
      >
        ?
      </span>
      <span
        id={id}
        role="tooltip"
        className={classNames(
          "pointer-events-none invisible absolute top-1/2 left-full z-float ml-2 w-64 -translate-y-1/2 rounded-control border border-hairline-strong bg-elev px-3 py-2",
          "text-label font-normal text-ink opacity-0 shadow-float transition-opacity duration-100 group-hover/tip:visible group-hover/tip:opacity-100",
          className,
        )}
      >
        {text}
      </span>
    </span>
  );
}
