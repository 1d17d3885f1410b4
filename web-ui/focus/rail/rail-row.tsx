import type { ButtonHTMLAttributes, ReactNode } from "react";
import { classNames } from "../../kit/class-names.js";

interface RailRowProps {
  /** The props of the button that fills the row. */
  main: ButtonHTMLAttributes<HTMLButtonElement> & { "data-card-row"?: string };
  /** Small buttons that appear on hover or focus. */
  actions?: ReactNode;
  /** A small element that is always visible. */
  mark?: ReactNode;
  children: ReactNode;
  /** Content that expands below the row. */
  below?: ReactNode;
}

/** An entry of a panel's list. */
export function RailRow({ main, actions, mark, children, below }: RailRowProps) {
  return (
    <li className="border-b border-hairline last:border-b-0">
      <div className="group relative flex items-start gap-1 pr-1.5 transition-colors hover:bg-surface-2">
        <button
          type="button"
          {...main}
          className={classNames("focus-inset min-w-0 flex-1 px-3 py-2 text-left", main.className)}
        >
          {children}
        </button>
        <span className="flex shrink-0 items-center pt-1.5">
          <span className="flex opacity-0 group-focus-within:opacity-100 group-hover:opacity-100">
            {actions}
          </span>
          {mark}
        </span>
      </div>
      {below}
    </li>
  );
}

/** The list of a panel, or why it is empty. */
export function RailList({ empty, children }: { empty: string | false; children: ReactNode }) {
  if (empty) return <p className="px-3 py-4 text-muted">{empty}</p>;
  return <ul className="flex flex-col">{children}</ul>;
}
