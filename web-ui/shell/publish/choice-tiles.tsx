/*
 * Renders a labelled group of radio buttons as tiles in two columns. The caller owns the selected
 * value: a click only reports the tile's value through onChange, and the highlight moves once the
 * new value comes back as a prop.
 */
import { type ReactNode, useId } from "react";
import { classNames } from "../../kit/class-names.js";

/**
 * Value is a union of string literals in typical use, which lets onChange hand back the caller's
 * own type and not just a string.
 */
interface Choice<Value extends string> {
  value: Value;
  label: string;
  /** A second line in small text. */
  note: string;
}

interface ChoiceTilesProps<Value extends string> {
  legend: string;
  choices: readonly Choice<Value>[];
  value: Value;
  onChange: (value: Value) => void;
  /** Explains the selected choice. */
  children: ReactNode;
}

/** Shows a few choices next to each other. */
export function ChoiceTiles<Value extends string>(props: ChoiceTilesProps<Value>) {
  const { legend, choices, value, onChange, children } = props;
  // Radio buttons with the same name exclude each other and share the arrow keys. A generated name
  // keeps two groups in one dialog apart, such as the mode and the source of a publication.
  const name = useId();
  return (
    <fieldset className="min-w-0">
      <legend className="mb-1.5 text-label font-medium text-muted">{legend}</legend>
      <div className="grid grid-cols-2 gap-2">
        {choices.map((choice) => (
          <label
            key={choice.value}
            data-chosen={choice.value === value}
            className={classNames(
              "flex min-w-0 cursor-pointer flex-col rounded-control border px-3 py-2 transition-colors",
              "has-focus-visible:outline-2 has-focus-visible:outline-offset-2 has-focus-visible:outline-accent-text",
              choice.value === value
                ? "border-accent bg-accent-soft"
                : "border-hairline-strong hover:border-muted/50",
            )}
          >
            <input
              type="radio"
              name={name}
              checked={choice.value === value}
              onChange={() => onChange(choice.value)}
              className="sr-only"
            />
            <span className="font-medium">{choice.label}</span>
            <span title={choice.note} className="truncate text-label text-muted">
              {choice.note}
            </span>
          </label>
        ))}
      </div>
      <p className="mt-1.5 text-label text-faint">{children}</p>
    </fieldset>
  );
}
