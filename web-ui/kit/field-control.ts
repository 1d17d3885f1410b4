import { createContext, useContext } from "react";

/** How a field names and describes the control inside it. */
export interface FieldControl {
  id: string;
  describedBy: string | undefined;
  isWrong: boolean;
}

/**
 * Dialogs, menus and everything else that opens above the page must set this to null, because their controls don't
 * belong to the field from which they were opened.
 */
export const FieldContext = createContext<FieldControl | null>(null);

interface ControlNames {
  id?: string | undefined;
  "aria-label"?: string | undefined;
  "aria-labelledby"?: string | undefined;
  "aria-describedby"?: string | undefined;
  "aria-invalid"?: React.AriaAttributes["aria-invalid"];
}

/**
 * Returns the attributes that connect a control to the field around it. The caller's own attributes take precedence.
 * Every control in `kit` that can be in a field must pass the result to its native element.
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
