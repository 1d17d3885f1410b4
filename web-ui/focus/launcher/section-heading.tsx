/*
 * Draws the heading line of a section, with an optional count after the title and optional
 * controls at the far end.
 */
import type { ReactNode } from "react";
import { CountBadge } from "../../kit/badge.js";

interface SectionHeadingProps {
  title: string;
  /**
   * Zero still shows a badge; only undefined hides it.
   */
  count?: number;
  /** Shown at the end of the line. */
  children?: ReactNode;
}

export function SectionHeading({ title, count, children }: SectionHeadingProps) {
  return (
    <header className="mb-3 flex min-h-8 flex-wrap items-center gap-2">
      <h3 className="text-title">{title}</h3>
      {count !== undefined && <CountBadge>{count}</CountBadge>}
      <span className="ml-auto">{children}</span>
    </header>
  );
}
