/*
 * Shows one labelled figure in a card, with an optional mark for estimates and an optional hint
 * below it.
 */
import type { ReactNode } from "react";

export interface StatTileProps {
  label: string;
  /** Null if there is no figure. */
  value: ReactNode;
  hint?: ReactNode;
  /** Whether the value was calculated instead of measured. */
  estimate?: boolean;
}

/**
 * Only null becomes "unknown". A zero is a real figure and is shown as such, so callers must pass
 * null for a missing value.
 */
export function StatTile({ label, value, hint, estimate = false }: StatTileProps) {
  return (
    <div className="min-w-0 rounded-card border border-hairline bg-surface-1 px-4 py-3">
      <p className="text-label text-muted">
        {label}
        {estimate && <span className="text-faint"> (estimate)</span>}
      </p>
      {value === null ? (
        <p className="mt-1 text-muted">unknown</p>
      ) : (
        <p className="digits mt-1 text-display wrap-anywhere">{value}</p>
      )}
      {hint && <p className="mt-0.5 text-label text-faint">{hint}</p>}
    </div>
  );
}
