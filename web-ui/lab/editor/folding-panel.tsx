import { type ReactNode, useId } from "react";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";

interface FoldingPanelProps {
  title: string;
  count: number;
  /** Whether something in the panel is waiting for the user. */
  isCalling?: boolean;
  isOpen: boolean;
  onToggle: () => void;
  children: ReactNode;
}

/** A list below the inspector that can be collapsed. The number of its entries is always visible. */
export function FoldingPanel({ title, count, isCalling, isOpen, onToggle, children }: FoldingPanelProps) {
  const id = useId();
  return (
    <section className="border-t border-hairline">
      <h3>
        <button
          type="button"
          data-help="lab#inspector"
          aria-expanded={isOpen}
          aria-controls={isOpen ? id : undefined}
          onClick={onToggle}
          className="focus-inset flex h-9 w-full items-center gap-2 px-3 text-left transition-colors hover:bg-surface-2"
        >
          <Icon name={isOpen ? "chevron-down" : "chevron-right"} className="size-3! text-muted" />
          <span className="flex-1 font-medium">{title}</span>
          <span className={classNames("digits text-label", isCalling ? "text-accent" : "text-faint")}>
            {count}
          </span>
        </button>
      </h3>
      {isOpen && (
        <div id={id} className="px-3 pb-3">
          {children}
        </div>
      )}
    </section>
  );
}
