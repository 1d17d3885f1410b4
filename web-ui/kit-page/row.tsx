import type { ReactNode } from "react";

/** One row of a section: a label and the controls. */
export function Row({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="grid grid-cols-[8rem_minmax(0,1fr)] items-center gap-4">
      <span className="text-label text-faint">{label}</span>
      <div className="flex min-w-0 flex-wrap items-center gap-3">{children}</div>
    </div>
  );
}

export const LONG_TEXT =
  "A name that somebody wrote without thinking of the place where it will have to stand one day, however narrow that is";
