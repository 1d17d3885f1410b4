import type { ReactNode } from "react";
import { Failure } from "../../../kit/failure.js";

interface SaveLineProps {
  /** The reason why the form can't be saved. */
  error: string | null;
  children: ReactNode;
}

/** The buttons of a form, below its error. */
export function SaveLine({ error, children }: SaveLineProps) {
  return (
    <div className="flex flex-col gap-2">
      <Failure className="text-label">{error}</Failure>
      <div className="flex flex-wrap items-center gap-2">{children}</div>
    </div>
  );
}
