import { createContext, useContext } from "react";

/** How a field names and describes the control inside it. */
export interface FieldControl {
  id: string;
  /** For a control whose own text must stay in its name, such as the trigger of a select. */
  labelId: string;
  describedBy: string | undefined;
  isWrong: boolean;
}

/** What opens over the page starts anew with null: its controls are not those of the field that it was opened from. */
export const FieldContext = createContext<FieldControl | null>(null);

interface ControlNames {
  id?: string | undefined;
  "aria-label"?: string | undefined;
  "aria-labelledby"?: string | undefined;
  "aria-describedby"?: string | undefined;
  "aria-invalid"?: React.AriaAttributes["aria-invalid"];
}

/**
 * The attributes that tie a control to the field around it. What the caller gave itself comes first.
 * Every kit control that can stand in a field spreads this over its native element.
 */
export function useFieldControl(own: ControlNames): ControlNames {
  const field = useContext(FieldContext);
  if (!field) return own;
  return {
    ...own,
    id: own.id ?? field.id,
    "aria-describedby": own["aria-describedby"] ?? field.describedBy,
    "aria-invalid": own["aria-invalid"] ?? (field.isWrong || undefined),
  };
}
