import type { ReactNode } from "react";

interface EmptyListProps {
  children: ReactNode;
  /** The button that the sentence names. */
  action?: ReactNode;
}

/** Says in place of a list's rows that there are none, and offers what would bring the first one. */
export function EmptyList({ children, action }: EmptyListProps) {
  return (
    <div className="flex flex-col items-center gap-3 px-4 py-10 text-center text-muted">
      <p className="max-w-prose text-balance">{children}</p>
      {action}
    </div>
  );
}
