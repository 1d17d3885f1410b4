import { type ReactNode, useId } from "react";
import { FieldContext } from "./field-control.js";
import { HelpTip } from "./help-tip.js";
import { TextWithSettingsPaths } from "./text-with-settings-paths.js";

export interface FieldProps {
  label: ReactNode;
  /** Whether only screen readers get the label, because it repeats the heading right above the field. */
  isLabelHidden?: boolean;
  hint?: ReactNode;
  help?: ReactNode;
  /** Shown instead of the hint. */
  error?: ReactNode;
  /** The control's id, if the caller has set one. */
  htmlFor?: string;
  children: ReactNode;
}

/** A control with its label, hint and error. The control is connected to them automatically. */
export function Field(props: FieldProps) {
  const { label, isLabelHidden, hint, help, error, htmlFor, children } = props;
  const ownId = useId();
  const id = htmlFor ?? ownId;
  const helpId = `${ownId}-help`;
  const noteId = `${ownId}-note`;
  const note = error || hint;
  const describedBy = [help && helpId, note && noteId].filter(Boolean).join(" ") || undefined;
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <div className={isLabelHidden ? "sr-only" : "flex items-center gap-1.5"}>
        <label htmlFor={id} className="text-label font-medium wrap-anywhere text-muted">
          {label}
        </label>
        {/* The help is beside the label and not in it, because it would otherwise become part of the control's name. */}
        {help && <HelpTip id={helpId} text={help} />}
      </div>
      <FieldContext value={{ id, describedBy, isWrong: !!error }}>{children}</FieldContext>
      {note && (
        <p id={noteId} className={`note-width text-label ${error ? "text-blocked" : "text-faint"}`}>
          {typeof note === "string" ? <TextWithSettingsPaths>{note}</TextWithSettingsPaths> : note}
        </p>
      )}
    </div>
  );
}
