/*
 * Wraps a searchable select so that a filter can be switched off: the first option stands for "no
 * filter", and callers see that choice as undefined.
 */
import { SearchableSelect } from "../../kit/searchable-select.js";

interface AllOptionSelectProps {
  label: string;
  /** The label of the option that filters nothing. */
  all: string;
  options: readonly { value: string; label: string }[];
  /** Shown if a search finds nothing. */
  emptyLabel?: string;
  value: string | undefined;
  onChange: (value: string | undefined) => void;
}

/**
 * Stands for undefined inside the select, so an entry in `options` must not use it as its value:
 * choosing that entry would report undefined.
 */
const ALL = "__all__";
export const NO_MATCHES = "No matches";

export function AllOptionSelect(props: AllOptionSelectProps) {
  const { label, all, options, emptyLabel = NO_MATCHES, value, onChange } = props;
  return (
    <SearchableSelect
      aria-label={label}
      className="w-52!"
      value={value ?? ALL}
      options={[{ value: ALL, label: all }, ...options]}
      placeholder={all}
      emptyLabel={emptyLabel}
      clearable={false}
      onChange={(choice) => onChange(!choice || choice === ALL ? undefined : choice)}
    />
  );
}
