import type { ReactNode } from "react";
import { Failure } from "../../../kit/failure.js";

interface SaveLineProps {
  /** What keeps the form from being saved. */
  error: string | null;
  children: ReactNode;
}

/** The buttons of a form, under what went wrong with it. */
export function SaveLine({ error, children }: SaveLineProps) {
  return (
    <div className="flex flex-col gap-2">
      <Failure className="text-label">{error}</Failure>
      <div className="flex flex-wrap items-center gap-2">{children}</div>
    </div>
  );
}
