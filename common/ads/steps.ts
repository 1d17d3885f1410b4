import { looseTexts } from "../cowork/loose-values.js";

/** Agents number the steps of a list that is numbered again where it is shown. */
export function stripLeadingOrdinal(text: string): string {
  return text.replace(/^\s*(?:\(\d{1,2}\)|\d{1,2}[.)])\s+/, "").trim();
}

export function readSteps(value: unknown): string[] {
  const steps = typeof value === "string" ? value.split("\n") : Array.isArray(value) ? value : [value];
  // A step that is nothing but its number still has the blank behind it here.
  return steps
    .flatMap((step) => (typeof step === "string" ? [stripLeadingOrdinal(step)] : looseTexts(step)))
    .filter(Boolean);
}
