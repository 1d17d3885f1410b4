import { dateRangeText } from "./date-ranges.js";

/** A field of the form that a chip starts with. */
export interface ChipInputField {
  id: string;
  label: string;
  /** "text", "longtext", "account", "number", "choice", "multichoice", "daterange" or "file". */
  type: string;
  options?: readonly string[] | null;
  required?: boolean | null;
}

export type FieldText =
  | { text: string }
  /** What is wrong with the value, as a complete sentence. */
  | { problem: string }
  /** The user left the field empty. */
  | null;

/** Describes a field's value for the agent. Not for fields of type "file". */
export function fieldText(field: ChipInputField, value: unknown): FieldText {
  const { label, type } = field;
  const problem = (words: string) => ({ problem: `${label} ${words}` });
  if (value === undefined || value === null) return null;
  const options = field.options ?? [];
  switch (type) {
    case "number":
      return typeof value === "number" && Number.isFinite(value)
        ? { text: String(value) }
        : problem("must be a number.");
    case "choice":
      if (value === "") return null;
      return typeof value === "string" && options.includes(value)
        ? { text: value }
        : problem("isn't one of the choices.");
    case "multichoice":
      if (!Array.isArray(value) || !value.every((choice) => options.includes(choice))) {
        return problem("has a choice that isn't offered.");
      }
      return value.length > 0 ? { text: value.join(", ") } : null;
    case "daterange": {
      const range = dateRangeText(value);
      return "problem" in range ? problem(range.problem) : range;
    }
    default: {
      if (typeof value !== "string") return problem("must be text.");
      const text = value.trim();
      return text ? { text } : null;
    }
  }
}
