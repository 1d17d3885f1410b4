import type { ReactNode } from "react";
import { classNames } from "./class-names.js";

/** What is read, and what is compared in rows. */
const widths = { reading: "max-w-[56rem]", table: "max-w-[90rem]" };

export interface ScreenColumnProps {
  width: keyof typeof widths;
  className?: string;
  children: ReactNode;
}

/** What scrolls below a screen's head. It begins at the head's left edge, so that nothing jumps between two tabs. */
export function ScreenColumn({ width, className, children }: ScreenColumnProps) {
  return (
    <div className="min-h-0 flex-1 overflow-y-auto px-4">
      <div className={classNames("flex flex-col gap-5 pt-4 pb-12", widths[width], className)}>{children}</div>
    </div>
  );
}
