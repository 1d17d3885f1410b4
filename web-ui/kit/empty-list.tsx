import type { ReactNode } from "react";

interface EmptyListProps {
  children: ReactNode;
  /** The button that the text mentions. */
  action?: ReactNode;
}

/** Says that a list has no rows, and offers a way to add the first one. */
export function EmptyList({ children, action }: EmptyListProps) {
  return (
    <div className="flex flex-col items-center gap-3 px-4 py-10 text-center text-muted">
      <p className="max-w-prose text-balance">{children}</p>
      {action}
    </div>
  );
}
