/*
 * Draws an on/off switch that keeps no state of its own: a press passes the opposite of `checked`
 * to `onChange`, and the knob moves only once the caller renders with the new value. The
 * surrounding `<label>` makes a click on the text press the button, too.
 */
import { type ReactNode, useId } from "react";
import { classNames } from "./class-names.js";
import { HelpTip } from "./help-tip.js";

export interface SwitchProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  disabled?: boolean;
  label?: ReactNode;
  hint?: ReactNode;
  help?: ReactNode;
  /**
   * Goes to the button, not to the outer `<label>`. The ids of the texts don't depend on it.
   */
  id?: string;
  /** For a switch without a visible label. */
  "aria-label"?: string;
}

/**
 * Of `rest`, only `aria-label` is read, so a new prop must be passed on explicitly.
 */
export function Switch({ checked, onChange, disabled = false, label, hint, help, id, ...rest }: SwitchProps) {
  const ownId = useId();
  // With a hint alone this is "<ownId>-hint", and with both, the two ids separated by a space.
  // With neither, the empty string becomes undefined, so React omits the attribute.
  const describedBy =
    [hint && `${ownId}-hint`, help && `${ownId}-help`].filter(Boolean).join(" ") || undefined;
  return (
    <label
      className={classNames(
        "flex items-start gap-3",
        disabled ? "cursor-not-allowed opacity-50" : "cursor-pointer",
      )}
    >
      <button
        type="button"
        role="switch"
        id={id}
        aria-checked={checked}
        aria-label={rest["aria-label"]}
        // Without this, the hint and the help would be part of the name, because the `<label>` element contains them,
        // too.
        aria-labelledby={label && !rest["aria-label"] ? `${ownId}-label` : undefined}
        aria-describedby={describedBy}
        disabled={disabled}
        onClick={() => onChange(!checked)}
        className={classNames(
          "flex h-5 w-9 shrink-0 items-center rounded-pill p-0.5 transition-colors disabled:cursor-not-allowed",
          checked ? "bg-accent" : "bg-faint",
        )}
      >
        <span
          className={classNames(
            "size-4 rounded-pill bg-knob shadow-card transition-transform",
            checked && "translate-x-4",
          )}
        />
      </button>
      {(label || hint) && (
        <span className="min-w-0">
          <span className="flex items-center gap-1.5">
            <span id={`${ownId}-label`}>{label}</span>
            {help && <HelpTip id={`${ownId}-help`} text={help} />}
          </span>
          {hint && (
            <span id={`${ownId}-hint`} className="mt-0.5 note-width block text-label text-muted">
              {hint}
            </span>
          )}
        </span>
      )}
    </label>
  );
}
