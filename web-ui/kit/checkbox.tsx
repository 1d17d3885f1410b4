/*
 * Wraps a tick box and its text in one label, so that a click on the text toggles the box too; the
 * caller holds the state and receives the wanted one as a boolean.
 */
import type { ReactNode } from "react";
import { classNames } from "./class-names.js";
import { TickBox } from "./tick-box.js";

interface CheckboxProps {
  checked: boolean;
  onChange: (isChecked: boolean) => void;
  disabled?: boolean;
  children: ReactNode;
}

export function Checkbox({ checked, onChange, disabled = false, children }: CheckboxProps) {
  return (
    <label
      className={classNames("flex min-h-7 items-center gap-2", disabled ? "opacity-50" : "cursor-pointer")}
    >
      <TickBox checked={checked} disabled={disabled} onChange={(event) => onChange(event.target.checked)} />
      <span className="min-w-0 wrap-anywhere">{children}</span>
    </label>
  );
}
