import type { ScopeLink } from "../../../common/records/scope.js";
import { readJsonFile, readStateFile, UNCHANGED, updateJsonFile } from "../../store/json-file.js";
import { getScopeSuggestionsPath } from "../../store/paths.js";

/** A commit or pull request of a card. It is shown with the scope item that the card belongs to. */
export type CardWork = Pick<ScopeLink, "kind" | "ref" | "title"> & { prState?: string };

export interface ScopeSuggestion {
  verdict: "in" | "partial";
  itemIds: string[];
  exclusionId: string | null;
  reason: string;
  matchedAt: string;
  /** Work that was merged before the user confirmed an item. */
  work?: CardWork[];
}

/** The user said that the card belongs to no item of the scope, or removed its link to one. */
export interface ScopeDismissal {
  dismissed: true;
  dismissedAt: string;
}

/** The suggestions and dismissals of a project's cards, by card id. */
export type ScopeSuggestions = Record<string, ScopeSuggestion | ScopeDismissal>;

export function isDismissal(entry: ScopeSuggestion | ScopeDismissal): entry is ScopeDismissal {
  return "dismissed" in entry;
}

/** Returns the suggestions to show. An unreadable file counts as empty. */
export async function readScopeSuggestions(slug: string): Promise<ScopeSuggestions> {
  return (await readJsonFile<ScopeSuggestions>(getScopeSuggestionsPath(slug))) ?? {};
}

/** Throws if the file can't be read, because it may contain a dismissal. */
export async function isSuggestionDismissed(slug: string, cardId: string): Promise<boolean> {
  const { value } = await readStateFile<ScopeSuggestions>(getScopeSuggestionsPath(slug));
  const entry = value && Object.hasOwn(value, cardId) ? value[cardId] : undefined;
  return entry !== undefined && isDismissal(entry);
}

type Entry = ScopeSuggestion | ScopeDismissal | undefined;

async function changeEntry(slug: string, cardId: string, change: (earlier: Entry) => Entry): Promise<void> {
  await updateJsonFile<ScopeSuggestions>(
    getScopeSuggestionsPath(slug),
    (current) => {
      const { [cardId]: earlier, ...others } = current ?? {};
      const entry = change(earlier);
      if (entry === earlier) return UNCHANGED;
      return entry ? { ...current, [cardId]: entry } : others;
    },
    { createFolder: false },
  );
}

/**
 * Replaces a card's suggestion with the team cloud's new one, or removes it if that is null. Does nothing if the user
 * has dismissed it while the cloud was working.
 */
export async function suggestScope(
  slug: string,
  cardId: string,
  suggestion: ScopeSuggestion | null,
): Promise<void> {
  await changeEntry(slug, cardId, (earlier) => {
    if (earlier && isDismissal(earlier)) return earlier;
    return suggestion && earlier?.work ? { ...suggestion, work: earlier.work } : (suggestion ?? undefined);
  });
}

/**
 * Stores merged work until the user confirms an item. Does nothing if the card has no suggestion, because then there is
 * nothing to confirm.
 */
export async function keepCardWork(slug: string, cardId: string, work: readonly CardWork[]): Promise<void> {
  await changeEntry(slug, cardId, (earlier) => {
    if (!earlier || isDismissal(earlier)) return earlier;
    const known = earlier.work ?? [];
    const added = work.filter(({ kind, ref }) => !known.some((one) => one.kind === kind && one.ref === ref));
    return added.length > 0 ? { ...earlier, work: [...known, ...added] } : earlier;
  });
}

export async function keptCardWork(slug: string, cardId: string): Promise<CardWork[]> {
  const suggestions = await readScopeSuggestions(slug);
  const entry = Object.hasOwn(suggestions, cardId) ? suggestions[cardId] : undefined;
  return entry && !isDismissal(entry) ? (entry.work ?? []) : [];
}

/**
 * Removes an item from a card's suggestion, because the card is now linked to it. Other suggested items stay. Also
 * removes a dismissal.
 */
export async function settleSuggestion(slug: string, cardId: string, itemId: string): Promise<void> {
  await changeEntry(slug, cardId, (earlier) => {
    if (!earlier || isDismissal(earlier)) return undefined;
    const itemIds = earlier.itemIds.filter((id) => id !== itemId);
    return itemIds.length > 0 ? { ...earlier, itemIds } : undefined;
  });
}

export function dismissScopeSuggestion(slug: string, cardId: string): Promise<void> {
  return changeEntry(slug, cardId, () => ({ dismissed: true, dismissedAt: new Date().toISOString() }));
}
