/*
 * Draws a labelled grid of buttons for a list of strings, each showing its option with a capital
 * first letter and reporting it when clicked.
 */
import { classNames } from "../../kit/class-names.js";

interface OptionButtonsProps<Option extends string> {
  label: string;
  /**
   * Must not contain duplicates, because each option is also the React key of its button.
   */
  options: readonly Option[];
  /** The current option. Undefined for presets, which change other fields and have no state of their own. */
  chosen?: Option;
  onChoose: (option: Option) => void;
  className?: string;
}

/** Buttons to choose one of a few options. */
export function OptionButtons<Option extends string>(props: OptionButtonsProps<Option>) {
  // A given className replaces the three columns instead of adding to them, so "grid-cols-2"
  // stands alone.
  const { label, options, chosen, onChoose, className = "grid-cols-3" } = props;
  // Without a chosen option, aria-pressed is left out, so screen readers announce plain buttons
  // instead of toggles that are off.
  return (
    <fieldset className="min-w-0">
      <legend className="mb-1.5 text-label font-medium text-muted">{label}</legend>
      <div className={classNames("grid gap-1", className)}>
        {options.map((option) => (
          <button
            key={option}
            type="button"
            aria-pressed={chosen === undefined ? undefined : option === chosen}
            onClick={() => onChoose(option)}
            className={classNames(
              "min-h-7 min-w-0 truncate rounded-control border px-1.5 text-label transition-colors",
              option === chosen
                ? "border-accent/50 bg-accent-soft text-accent"
                : "border-hairline bg-surface-2 text-muted hover:text-ink",
            )}
          >
            {capitalized(option)}
          </button>
        ))}
      </div>
    </fieldset>
  );
}

/**
 * Changes only the first character: "dashed" becomes "Dashed". An empty string stays empty.
 */
export function capitalized(word: string): string {
  return word.charAt(0).toUpperCase() + word.slice(1);
}
