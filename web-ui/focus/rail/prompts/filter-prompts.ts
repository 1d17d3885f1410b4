/*
 * Searches and sorts the saved prompts for the list, without changing the array it is given.
 */
import type { FocusInjection } from "../../../../common/records/focus-session.js";

export const promptOrders = [
  { value: "date-desc", label: "Newest first" },
  { value: "date-asc", label: "Oldest first" },
  { value: "name-asc", label: "Name A→Z" },
  { value: "name-desc", label: "Name Z→A" },
] as const;
export type PromptOrder = (typeof promptOrders)[number]["value"];

type Compare = (a: FocusInjection, b: FocusInjection) => number;

/**
 * Subtracting the two comparisons gives 1, -1 or 0. Equal dates give 0, so such prompts keep their
 * given order in both directions.
 */
const byDate: Compare = (a, b) => Number(a.createdAt > b.createdAt) - Number(a.createdAt < b.createdAt);
const byName: Compare = (a, b) => a.name.toLowerCase().localeCompare(b.name.toLowerCase());
const compares: Record<PromptOrder, Compare> = {
  "date-asc": byDate,
  "date-desc": (a, b) => byDate(b, a),
  "name-asc": byName,
  "name-desc": (a, b) => byName(b, a),
};

export function filterSavedPrompts(
  prompts: readonly FocusInjection[],
  query: string,
  order: PromptOrder,
): FocusInjection[] {
  // A blank search becomes an empty string, which every text includes, so all prompts pass.
  const wanted = query.trim().toLowerCase();
  // `filter` returns a new array, so the sort in place can't reorder the session's own list.
  return prompts
    .filter(({ name, description, body }) =>
      [name, description, body].some((text) => text.toLowerCase().includes(wanted)),
    )
    .sort(compares[order]);
}
