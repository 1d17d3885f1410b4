/*
 * Lays out a tab's heading with an optional muted hint beneath it, and puts the filters beside it,
 * wrapping them to a new row when space is short.
 */
import type { ReactNode } from "react";

interface TabHeadProps {
  title: string;
  hint?: string;
  /** The tab's filters. */
  children?: ReactNode;
}

export function TabHead({ title, hint, children }: TabHeadProps) {
  return (
    <div className="flex flex-wrap items-end justify-between gap-x-6 gap-y-3">
      <div className="min-w-0">
        <h3 className="text-title">{title}</h3>
        {hint && <p className="max-w-[75ch] text-muted">{hint}</p>}
      </div>
      {children && <div className="flex flex-wrap items-end gap-3">{children}</div>}
    </div>
  );
}
