import { useState } from "react";
import { scopeDateInputValue } from "../../common/scope/dates.js";
import { Input } from "./input.js";

interface DateInputProps {
  value: string | null;
  onChange: (date: string | null) => void;
  /** The accessible name, if there is no label next to the field. */
  label?: string;
  className?: string;
}

/**
 * A field for a date. It reports the date when the user leaves the field or presses Enter, because the browser reports
 * other years while they are typing one. An invalid date is replaced by the previous one.
 */
export function DateInput({ value, onChange, label, className }: DateInputProps) {
  const [typed, setTyped] = useState<string | null>(null);
  const decide = (input: HTMLInputElement) => {
    const next = scopeDateInputValue(value, input.value, input.validity.badInput);
    // Remove a half-typed date here. React may not do it, because the browser reports such a date as an empty text.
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
