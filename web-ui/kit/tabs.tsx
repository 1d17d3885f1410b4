import type { ReactNode } from "react";
import { classNames } from "./class-names.js";

export interface Tab<Key extends string = string> {
  key: Key;
  label: ReactNode;
  /** The name by which the guided tour finds this tab. */
  dataTour?: string;
}

export interface TabsProps<Key extends string> {
  tabs: readonly Tab<Key>[];
  active: Key;
  onChange: (key: Key) => void;
  className?: string;
}

/** The tabs are plain buttons, so the Tab key stops at each of them. */
export function Tabs<Key extends string>({ tabs, active, onChange, className }: TabsProps<Key>) {
  return (
    <div className={classNames("fade-end flex gap-5 overflow-x-auto border-b border-hairline", className)}>
      {tabs.map(({ key, label, dataTour }) => (
        <button
          key={key}
          type="button"
          data-tour={dataTour}
          data-active={key === active}
          aria-current={key === active || undefined}
          onClick={() => onChange(key)}
          className={classNames(
            "focus-inset h-8.5 shrink-0 border-b-2 px-0.5 text-body transition-colors",
            key === active
              ? "border-accent font-medium text-ink"
              : "border-transparent text-muted hover:text-ink",
          )}
        >
          {label}
        </button>
      ))}
    </div>
  );
}
