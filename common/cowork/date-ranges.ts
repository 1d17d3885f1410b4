import { isObject } from "../json.js";

export const DATE_RANGE_PRESETS = {
  "last-7-days": "Last 7 days",
  "last-30-days": "Last 30 days",
  "last-90-days": "Last 90 days",
  "this-month": "This month",
  "last-month": "Last month",
} as const;

/** Describes a range for the agent. `problem` completes a sentence that starts with the field's label. */
export function dateRangeText(value: unknown): { text: string } | { problem: string } {
  const notOffered = { problem: "isn't one of the ranges offered." };
  if (!isObject(value)) return notOffered;
  const { preset, from, to } = value;
  if (preset !== undefined) {
    const label = Object.entries(DATE_RANGE_PRESETS).find(([name]) => name === preset)?.[1];
    return label ? { text: label } : notOffered;
  }
  if (!isDate(from) || !isDate(to)) return { problem: "needs dates like 2026-09-30." };
  if (from > to) return { problem: "must end on or after the day it starts." };
  return { text: `${from} to ${to}` };
}

function isDate(value: unknown): value is string {
  if (typeof value !== "string" || !/^\d{4}-\d\d-\d\d$/.test(value)) return false;
  const date = new Date(`${value}T00:00:00Z`);
  // Compare the result with the text, because JavaScript turns February 30 into a day in March.
  return !Number.isNaN(date.getTime()) && date.toISOString().startsWith(value);
}
