import { looseTexts } from "../cowork/loose-values.js";

/** Removes the number that an agent put before a step, because the steps are numbered again on the screen. */
export function stripLeadingOrdinal(text: string): string {
  return text.replace(/^\s*(?:\(\d{1,2}\)|\d{1,2}[.)])\s+/, "").trim();
}

export function readSteps(value: unknown): string[] {
  const steps = typeof value === "string" ? value.split("\n") : Array.isArray(value) ? value : [value];
  // Don't trim the steps first. Otherwise an empty step "1. " would stay as "1.", because a number is only removed if a
  // space follows it.
  return steps
    .flatMap((step) => (typeof step === "string" ? [stripLeadingOrdinal(step)] : looseTexts(step)))
    .filter(Boolean);
}
