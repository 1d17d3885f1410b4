/*
 * Lets the user pick a period in days, and turns the text keys of the pills back into numbers for
 * the caller.
 */
import { Pills } from "../../kit/pills.js";

interface DaysRangePickerProps {
  value: number;
  onChange: (days: number) => void;
  options?: readonly number[];
}

const DEFAULT_OPTIONS = [7, 30, 90];

export function DaysRangePicker({ value, onChange, options = DEFAULT_OPTIONS }: DaysRangePickerProps) {
  // Objects list whole-number keys in ascending order, whatever the order of `options`.
  const labels = Object.fromEntries(options.map((days) => [String(days), `Last ${days}d`]));
  return (
    <Pills
      label="Period"
      isLabelHidden
      options={labels}
      value={String(value)}
      onChange={(days) => onChange(Number(days))}
    />
  );
}
