/*
 * Renders a captioned row of buttons for a single choice. It holds no selection itself: a click
 * reports the option's value, and the pressed button changes only when the caller passes a new
 * one.
 */
import { useId } from "react";
import { Button } from "../../kit/button.js";

interface Option<Value extends string> {
  v: Value;
  label: string;
}

interface OptionChipsProps<Value extends string> {
  label: string;
  opts: readonly Option<Value>[];
  value: Value;
  /**
   * Also called when the chosen option is clicked again, so it must tolerate an unchanged value.
   */
  onChange: (value: Value) => void;
}

/** Buttons under a caption, of which one is chosen. */
export function OptionChips<Value extends string>(props: OptionChipsProps<Value>) {
  const { label, opts, value, onChange } = props;
  const id = useId();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a grid can't position a legend.
    <div role="group" aria-labelledby={id} className="flex min-w-0 flex-col gap-2">
      <span id={id} className="text-label font-semibold tracking-wide text-muted uppercase">
        {label}
      </span>
      <span className="flex flex-wrap gap-1.5">
        {opts.map((option) => (
          <Button
            key={option.v}
            type="button"
            size="sm"
            aria-pressed={option.v === value}
            onClick={() => onChange(option.v)}
          >
            {option.label}
          </Button>
        ))}
      </span>
    </div>
  );
}
