/*
 * Supplies the frame that the board and git statistics share: a titled section, a grid for tiles
 * and a spinner for the time before data arrives.
 */
import type { ReactNode } from "react";
import { Spinner } from "../../kit/loading.js";

interface StatsSectionProps {
  title: string;
  /** Shown at the end of the title's line. */
  action?: ReactNode;
  children: ReactNode;
}

/**
 * The title also names the section for screen readers, and `action` may be false or absent.
 */
export function StatsSection({ title, action, children }: StatsSectionProps) {
  return (
    <section aria-label={title} className="flex flex-col gap-3">
      <div className="flex min-h-7 items-center justify-between gap-4">
        <h3 className="text-title">{title}</h3>
        {action}
      </div>
      {children}
    </section>
  );
}

export function StatTiles({ children }: { children: ReactNode }) {
  return <div className="grid grid-cols-2 gap-3 sm:grid-cols-3">{children}</div>;
}

/**
 * The minimum height keeps room for the content to come.
 */
export function StatsWaiting() {
  return (
    <p className="flex min-h-24 items-center justify-center text-muted">
      <Spinner />
    </p>
  );
}
