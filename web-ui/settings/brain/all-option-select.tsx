import { SearchableSelect } from "../../kit/searchable-select.js";

interface AllOptionSelectProps {
  label: string;
  /** The choice that leaves nothing out. */
  all: string;
  options: readonly { value: string; label: string }[];
  /** Why the others are not known. */
  failure?: string | undefined;
  value: string | undefined;
  onChange: (value: string | undefined) => void;
}

const ALL = "__all__";

export function AllOptionSelect({ label, all, options, failure, value, onChange }: AllOptionSelectProps) {
  return (
    <SearchableSelect
      aria-label={label}
      className="w-44!"
      value={value ?? ALL}
      options={[{ value: ALL, label: all }, ...options]}
      placeholder={all}
      emptyLabel={failure ?? "No matches"}
      clearable={false}
      onChange={(choice) => onChange(!choice || choice === ALL ? undefined : choice)}
    />
  );
}
