import type { ReactNode } from "react";
import { classNames } from "./class-names.js";

/** The maximum widths for texts and for tables. */
const widths = { reading: "max-w-[56rem]", table: "max-w-[90rem]" };

export interface ScreenColumnProps {
  width: keyof typeof widths;
  className?: string;
  children: ReactNode;
}

/**
 * The scrolling part below a screen's header. It starts at the header's left edge, so that nothing jumps between tabs.
 */
export function ScreenColumn({ width, className, children }: ScreenColumnProps) {
  return (
    <div className="min-h-0 flex-1 overflow-y-auto px-4">
      <div className={classNames("flex flex-col gap-5 pt-4 pb-12", widths[width], className)}>{children}</div>
    </div>
  );
}
