import { useId } from "react";
import { Button } from "./button.js";

interface PillsProps<Key extends string> {
  label: string;
  /** Whether only screen readers get the label, because it repeats the heading right above the buttons. */
  isLabelHidden?: boolean;
  options: Readonly<Record<Key, string>>;
  value: Key;
  onChange: (value: Key) => void;
  disabled?: boolean;
}

/** Lets the user choose one of a few short options. */
export function Pills<Key extends string>(props: PillsProps<Key>) {
  const { label, isLabelHidden, options, value, onChange, disabled } = props;
  const id = useId();
  const keys = Object.keys(options).filter((key): key is Key => Object.hasOwn(options, key));
  return (
    // biome-ignore lint/a11y/useSemanticElements: a legend can't share its line with the buttons.
    <div role="group" aria-labelledby={id} className="flex flex-wrap items-center gap-1.5">
      <span id={id} className={isLabelHidden ? "sr-only" : "mr-1 text-label font-medium text-muted"}>
        {label}
      </span>
      {keys.map((key) => (
        <Button
          key={key}
          type="button"
          size="sm"
          aria-pressed={key === value}
          disabled={disabled}
          onClick={() => key !== value && onChange(key)}
        >
          {options[key]}
        </Button>
      ))}
    </div>
  );
}
