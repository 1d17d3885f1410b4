import type { Ref, SelectHTMLAttributes } from "react";
import { classNames } from "./class-names.js";
import { useFieldControl } from "./field-control.js";
import { Icon } from "./icon.js";
import { entryClasses } from "./input.js";
import { SearchableSelect } from "./searchable-select.js";
import { collectPlainOptions } from "./select-options.js";

/** With this many options or more, the select has a search. */
const MIN_SEARCHED_OPTIONS = 6;

/** The part of a change event that both kinds of select can provide. */
export interface SelectChange {
  target: { value: string };
  currentTarget: { value: string };
}

export interface SelectProps extends Omit<SelectHTMLAttributes<HTMLSelectElement>, "onChange"> {
  onChange?: (event: SelectChange) => void;
  ref?: Ref<HTMLSelectElement>;
}

/** Returns the `<option>` elements for a select. */
export function optionsOf(choices: readonly { value: string; label: string }[]) {
  return choices.map(({ value, label }) => (
    <option key={value} value={value}>
      {label}
    </option>
  ));
}

/** A native select, or one with a search when it has many plain options. */
export function Select({ className, ...rest }: SelectProps) {
  const control = useFieldControl(rest);
  const { value, onChange, multiple, children } = rest;
  const options = (!multiple && onChange && collectPlainOptions(children)) || [];
  const real = options.filter((option) => option.value !== "");
  const empty = options.find((option) => option.value === "");
  if (onChange && real.length >= MIN_SEARCHED_OPTIONS) {
    return (
      <SearchableSelect
        value={value === undefined || value === "" ? null : String(value)}
        options={real}
        placeholder={empty?.label || "Select…"}
        emptyLabel="No matches"
        clearable={empty !== undefined}
        disabled={rest.disabled}
        id={rest.id}
        className={className}
        aria-label={rest["aria-label"]}
        aria-describedby={rest["aria-describedby"]}
        onChange={(choice) => {
          const target = { value: choice ?? "" };
          onChange({ target, currentTarget: target });
        }}
      />
    );
  }
  return (
    <span className="relative block w-full">
      <select
        {...rest}
        {...control}
        className={classNames(
          "appearance-none pl-2.5",
          multiple ? "py-1.5 pr-2.5" : "h-8.5 truncate pr-8",
          entryClasses,
          // An option such as "Choose…" isn't a real choice, so it looks like a placeholder.
          value === "" && empty && /(…|\.\.\.)$/.test(empty.label) && "text-muted! *:text-ink",
          className,
        )}
      />
      {!multiple && (
        <Icon
          name="chevron-down"
          className="pointer-events-none absolute top-1/2 right-2.5 size-3.5 -translate-y-1/2 text-muted"
        />
      )}
    </span>
  );
}
