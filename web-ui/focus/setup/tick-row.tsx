/*
 * Puts a tick box and its content into one label, so that a click anywhere on the row toggles the
 * box.
 */
import type { ReactNode } from "react";
import { TickBox } from "../../kit/tick-box.js";

interface TickRowProps {
  /**
   * The parent owns this state and must change it in onToggle.
   */
  isTicked: boolean;
  onToggle: () => void;
  title?: string;
  children: ReactNode;
}

export function TickRow({ isTicked, onToggle, title, children }: TickRowProps) {
  return (
    <label
      title={title}
      className="flex min-h-8 cursor-pointer items-center gap-2 rounded-control px-2 hover:bg-surface-2 has-disabled:pointer-events-none"
    >
      <TickBox checked={isTicked} onChange={onToggle} />
      {children}
    </label>
  );
}
