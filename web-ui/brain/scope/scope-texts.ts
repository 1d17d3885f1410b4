/*
 * Turns scope records into the texts and groups that the scope views show: milestone warnings,
 * link counts, and the origin, context and outcome of flags. The functions are pure: they read the
 * records they are given, return new values and keep no state. Flags are split by their state,
 * with `groupOpenFlags` taking the open ones and `resolvedFlags` the rest. References to items or
 * exclusions that have left the document still produce a readable text.
 */
import type { ScopeDocument, ScopeFlag, ScopeLink, ScopeState } from "../../../common/records/scope.js";
import { formatScopeDate } from "../../../common/scope/dates.js";
import { counted } from "../../kit/counted.js";

type Status = NonNullable<ScopeState["status"]>;

export interface MilestoneWarning {
  id: string;
  isLate: boolean;
  title: string;
  items: string;
}

/** Returns a warning for each phase that is late or at risk, with its incomplete items. */
export function milestoneWarnings(doc: ScopeDocument, status: Status | undefined): MilestoneWarning[] {
  if (!status) return [];
  return doc.milestones.flatMap(({ id, name, due }) => {
    const state = status.milestones[id];
    // A phase without a due date gets no warning, since both titles name that date.
    if (!due || (state !== "behind" && state !== "at_risk")) return [];
    // An item without an entry in the status counts as incomplete.
    const missing = doc.items.filter(
      (item) => item.milestoneId === id && status.items[item.id] !== "complete",
    );
    if (missing.length === 0) return [];
    const isLate = state === "behind";
    const date = formatScopeDate(due);
    const count = counted(missing.length, "item");
    // One missing item in a late phase called Design gives "Design was due Mar 4, 2026. 1 item is
    // not complete:". The colon leads into `items`, which holds the titles.
    const title = isLate
      ? `${name} was due ${date}. ${count} ${missing.length === 1 ? "is" : "are"} not complete:`
      : `${name} is at risk: due ${date}, ${count} not complete:`;
    return [{ id, isLate, title, items: missing.map((item) => item.title).join(" · ") }];
  });
}

export const linkKindLabels = { card: "Card", pr: "PR", commit: "Commit" } as const;

/** Returns a text such as "2 cards · 1 PR · 3 commits". */
export function linkCounts(links: readonly Pick<ScopeLink, "kind">[]): string {
  // This list sets the order of the result, whatever the order of the links.
  const words = [
    { kind: "card", word: "card" },
    { kind: "pr", word: "PR" },
    { kind: "commit", word: "commit" },
  ];
  return words
    .flatMap(({ kind, word }) => {
      // Kinds without links are left out: two commits and one card give "1 card · 2 commits". An
      // empty list gives an empty string.
      const count = links.filter((link) => link.kind === kind).length;
      return count > 0 ? [counted(count, word)] : [];
    })
    .join(" · ");
}

/** Returns a text such as "Mar 4, 2026 · PR 12". */
export function flagOrigin({ kind, ref, builtAt }: ScopeFlag): string {
  const labels = { card: "Card", pr: `PR ${ref}`, commit: `Commit ${ref}`, prompt: "Prompt" };
  // A flag without a build date shows its label alone, because `filter(Boolean)` drops the missing
  // part before the join and no stray separator remains.
  return [builtAt && formatScopeDate(builtAt), labels[kind]].filter(Boolean).join(" · ");
}

/** Returns the exclusion that the work matches, or the item that it partly overlaps. Null if there is neither. */
export function flagContextLine(
  { exclusionId, partialItemId }: ScopeFlag,
  doc: ScopeDocument,
): string | null {
  // The exclusion wins if a flag has both ids, which matches the grouping in `groupOpenFlags`.
  if (exclusionId !== null) {
    const exclusion = doc.exclusions.find(({ id }) => id === exclusionId);
    return `Exclusion: ${exclusion?.text ?? "no longer in the scope"}`;
  }
  if (partialItemId === null) return null;
  const item = doc.items.find(({ id }) => id === partialItemId);
  return `Closest item: ${item?.title ?? "no longer in the scope"}`;
}

export function flagResolutionText(flag: ScopeFlag, doc: ScopeDocument): string {
  // Stays undefined if the flag has no resolved item or the item was removed; the text for
  // `in_scope` then speaks of "an item".
  const item = doc.items.find(({ id }) => id === flag.resolvedItemId);
  const texts = {
    open: "Open",
    in_scope: item ? `Linked to ${item.title}` : "Linked to an item",
    out_confirmed: "Confirmed out of scope",
    dismissed: "Dismissed as a false positive",
  };
  const by = flag.resolvedBy ? ` by ${flag.resolvedBy}` : "";
  const on = flag.resolvedAt ? ` on ${formatScopeDate(flag.resolvedAt)}` : "";
  // Name and date are added independently, so a flag can show either, both or neither: "Dismissed
  // as a false positive on Mar 4, 2026" if no name is stored.
  return texts[flag.state] + by + on;
}

export interface FlagGroup {
  title: string;
  hint: string;
  tone: "blocked" | "warn" | "neutral";
  flags: ScopeFlag[];
}

/**
 * Groups the open flags by reason: the work matches an exclusion, partly overlaps an item, or matches no item at all.
 */
export function groupOpenFlags(flags: readonly ScopeFlag[]): FlagGroup[] {
  const open = flags.filter(({ state }) => state === "open");
  // The three conditions exclude each other and cover every case, so an open flag lands in exactly
  // one group. A flag with both ids goes to the exclusion group, because the second filter
  // requires `exclusionId` to be null.
  const groups: FlagGroup[] = [
    {
      title: "Matches an exclusion",
      hint: "The scope says this work is not included.",
      tone: "blocked",
      flags: open.filter(({ exclusionId }) => exclusionId !== null),
    },
    {
      title: "Partial overlap",
      hint: "Close to an item, but goes beyond it.",
      tone: "warn",
      flags: open.filter(({ exclusionId, partialItemId }) => exclusionId === null && partialItemId !== null),
    },
    {
      title: "No matching item",
      hint: "No item in the scope covers this work.",
      tone: "neutral",
      flags: open.filter(({ exclusionId, partialItemId }) => exclusionId === null && partialItemId === null),
    },
  ];
  return groups.filter((group) => group.flags.length > 0);
}

export function resolvedFlags(flags: readonly ScopeFlag[]): ScopeFlag[] {
  // `filter` returns a new array, so the sort leaves the caller's list alone. Comparing `other`
  // with `one` puts the latest text first, which relies on dates whose text order is their time
  // order. Flags without a date compare as empty strings and come last.
  return flags
    .filter(({ state }) => state !== "open")
    .sort((one, other) => (other.resolvedAt ?? "").localeCompare(one.resolvedAt ?? ""));
}
