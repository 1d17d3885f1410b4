/*
 * Renders a plain button that looks like a text link. Its explicit type keeps it from submitting a
 * surrounding form, and an undefined `expanded` leaves out the `aria-expanded` attribute.
 */
import type { ReactNode } from "react";

interface LinkButtonProps {
  expanded?: boolean;
  disabled?: boolean;
  onClick: () => void;
  children: ReactNode;
}

/** Leads on within a row. */
export function LinkButton({ expanded, disabled, onClick, children }: LinkButtonProps) {
  return (
    <button
      type="button"
      aria-expanded={expanded}
      disabled={disabled}
      onClick={onClick}
      className="text-label font-medium text-accent transition-colors hover:underline disabled:opacity-50"
    >
      {children}
    </button>
  );
}
