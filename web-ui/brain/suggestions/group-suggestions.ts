/*
 * Sorts suggestions into the groups that the screen shows, and reads a worktree path or branch
 * names from their evidence text. Both readers go through evidenceOf, which turns unusable
 * evidence into an empty object, so they return null instead of failing.
 */
import { isObject, parseJson } from "../../../common/json.js";
import type { RpcOutputs } from "../../kit/rpc.js";

export type Suggestion = RpcOutputs["insights"]["suggestions"]["suggestions"][number];

/** What each category contains, as shown below its title. */
export const categoryLines = {
  health: "Something failing now, not advice. Checked hourly.",
  workflow: "The same correction, more than once. Nothing else in the product notices this.",
  cost: "Spend that moved against your own usual pattern.",
  memory: "Facts the corpus records that are no longer true.",
  project: "Local git hygiene: branches, worktrees, and work left uncommitted.",
} as const;
type Category = keyof typeof categoryLines;

/**
 * This order is the order of the groups on screen. A category missing here is left out of the
 * result.
 */
const CATEGORIES = ["health", "workflow", "cost", "memory", "project"] as const;
const SEVERITIES: readonly string[] = ["high", "medium", "low"];

/**
 * An unknown severity gets rank 3, one past "low", so it sorts last. The raw indexOf result of -1
 * would put it first.
 */
const rankOf = ({ severity }: Pick<Suggestion, "severity">) => {
  const rank = SEVERITIES.indexOf(severity);
  return rank < 0 ? SEVERITIES.length : rank;
};

export function groupSuggestions<Item extends Pick<Suggestion, "category" | "severity" | "state">>(
  suggestions: readonly Item[],
  showDismissed = false,
): { category: Category; items: Item[] }[] {
  const shown = suggestions.filter(({ state }) => showDismissed || state !== "dismissed");
  // The inner filter makes a new array, so sorting leaves the caller's list alone. Equal
  // severities keep their incoming order, and empty groups are dropped at the end.
  return CATEGORIES.map((category) => ({
    category,
    items: shown
      .filter((suggestion) => suggestion.category === category)
      .sort((one, other) => rankOf(one) - rankOf(other)),
  })).filter(({ items }) => items.length > 0);
}

export function suggestionWorktreePath({ evidence }: Pick<Suggestion, "evidence">): string | null {
  const { worktree, path } = evidenceOf(evidence);
  // An empty worktree falls through to path. A value that is not a string yields null.
  const found = worktree || path;
  return typeof found === "string" && found ? found : null;
}

export function suggestionBranches({ evidence }: Pick<Suggestion, "evidence">): string[] | null {
  const { branches } = evidenceOf(evidence);
  // Trimmed before the split, because outer spaces would produce empty names: " a  b " becomes "a"
  // and "b".
  const text = typeof branches === "string" ? branches.trim() : "";
  return text ? text.split(/\s+/) : null;
}

function evidenceOf(evidence: string | undefined): Record<string, unknown> {
  const value = evidence ? parseJson(evidence) : null;
  return isObject(value) ? value : {};
}
