import { useState } from "react";
import { scopeDateInputValue } from "../../../common/scope/dates.js";
import { Input } from "../../kit/input.js";

interface ScopeDateFieldProps {
  value: string | null;
  onChange: (date: string | null) => void;
  /** The name, where no label stands beside it. */
  label?: string;
  className?: string;
}

/**
 * A date that counts when the field is left, or with Enter: on the way to a year the browser reports other ones. What is
 * no date by then gives way to the one before.
 */
export function ScopeDateField({ value, onChange, label, className }: ScopeDateFieldProps) {
  const [typed, setTyped] = useState<string | null>(null);
  const decide = (input: HTMLInputElement) => {
    const next = scopeDateInputValue(value, input.value, input.validity.badInput);
    // A half-typed date is no value, so setting the old value again would not take it away.
    if (input.validity.badInput) input.value = value ?? "";
    setTyped(null);
    if (next !== "skip") onChange(next);
  };
  return (
    <Input
      type="date"
      aria-label={label}
      className={className}
      value={typed ?? value ?? ""}
      onChange={(event) => setTyped(event.target.value)}
      onBlur={(event) => decide(event.currentTarget)}
      onKeyDown={(event) => {
        if (event.key === "Enter") decide(event.currentTarget);
      }}
    />
  );
}
