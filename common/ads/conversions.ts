/**
 * Describes conversion actions and the problems found in them. A finding refers to its actions by
 * name, not by id or object.
 */
export interface ConversionAction {
  name: string;
  primary: boolean;
  category: string;
  conversions: number;
  source: "google-ads";
}

export interface ConversionFinding {
  severity: "high" | "medium" | "low";
  rule:
    | "double-counted-outcome"
    | "step-as-conversion"
    | "step-dominates-reporting"
    | "recording-nothing"
    | "no-primary-action"
    | "fractional-attribution";
  detail: string;
  /** The names of the affected conversion actions. */
  actions: string[];
}
