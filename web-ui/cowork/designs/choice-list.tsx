/*
 * Renders a group of radio buttons in which each choice has a title and a longer explanation. The
 * caller holds the selected value: a click only reports the new one through `onChange`, and the
 * mark moves once the caller passes it back.
 */
import { useId } from "react";

interface Choice<Value extends string> {
  value: Value;
  title: string;
  text: string;
}

interface ChoiceListProps<Value extends string> {
  legend: string;
  /** Shown below the legend. */
  hint?: string;
  /**
   * The values must differ from each other, since they serve as React keys and as parts of element
   * ids.
   */
  choices: readonly Choice<Value>[];
  /**
   * If this matches none of the choices, no button is marked.
   */
  value: Value;
  onChange: (value: Value) => void;
}

/** Radio buttons with an explanation for each choice. */
export function ChoiceList<Value extends string>(props: ChoiceListProps<Value>) {
  const { legend, hint, choices, value, onChange } = props;
  // Serves as the radio group's name and as the prefix of the ids that tie titles and explanations
  // to their buttons. It is unique for each list, so two lists on one page don't deselect each
  // other's buttons.
  const id = useId();
  return (
    <fieldset className="flex min-w-0 flex-col gap-2" aria-describedby={hint && `${id}-hint`}>
      <legend className="text-label font-medium text-muted">{legend}</legend>
      {hint && (
        <p id={`${id}-hint`} className="text-label text-faint">
          {hint}
        </p>
      )}
      {choices.map((choice) => (
        <label key={choice.value} className="flex cursor-pointer items-start gap-2.5">
          <input
            type="radio"
            name={id}
            checked={choice.value === value}
            onChange={() => onChange(choice.value)}
            aria-labelledby={`${id}-${choice.value}`}
            aria-describedby={`${id}-${choice.value}-text`}
            className="mt-0.75 size-3.5 shrink-0 accent-accent"
          />
          <span className="min-w-0">
            <span id={`${id}-${choice.value}`} className="block">
              {choice.title}
            </span>
            <span id={`${id}-${choice.value}-text`} className="block text-label text-muted">
              {choice.text}
            </span>
          </span>
        </label>
      ))}
    </fieldset>
  );
}
