import type { ReactNode } from "react";
import { appearLate } from "../../kit/appear-late.js";
import { classNames } from "../../kit/class-names.js";

interface PanelNoteProps {
  isLoading?: boolean;
  children: ReactNode;
}

/** A message in the middle of a panel that has nothing else to show. */
export function PanelNote({ isLoading = false, children }: PanelNoteProps) {
  return (
    <p
      className={classNames(
        "flex min-h-0 flex-1 flex-col items-center justify-center gap-2 p-6 text-center text-muted",
        isLoading && appearLate,
      )}
    >
      {children}
    </p>
  );
}
