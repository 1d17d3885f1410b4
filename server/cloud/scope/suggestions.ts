import { readJsonFile, readStateFile, UNCHANGED, updateJsonFile } from "../../store/json-file.js";
import { getScopeSuggestionsPath } from "../../store/paths.js";

export interface ScopeSuggestion {
  verdict: "in" | "partial";
  itemIds: string[];
  exclusionId: string | null;
  reason: string;
  matchedAt: string;
}

/** A person said that the card belongs to no item, or took it away from one. */
export interface ScopeDismissal {
  dismissed: true;
  dismissedAt: string;
}

/** By card id. */
export type ScopeSuggestions = Record<string, ScopeSuggestion | ScopeDismissal>;

export function isDismissal(entry: ScopeSuggestion | ScopeDismissal): entry is ScopeDismissal {
  return "dismissed" in entry;
}

/** For badges: an unreadable file has none. */
export async function readScopeSuggestions(slug: string): Promise<ScopeSuggestions> {
  return (await readJsonFile<ScopeSuggestions>(getScopeSuggestionsPath(slug))) ?? {};
}

/** For decisions: fails for an unreadable file, which may hold a dismissal. */
export async function isSuggestionDismissed(slug: string, cardId: string): Promise<boolean> {
  const { value } = await readStateFile<ScopeSuggestions>(getScopeSuggestionsPath(slug));
  const entry = value && Object.hasOwn(value, cardId) ? value[cardId] : undefined;
  return entry !== undefined && isDismissal(entry);
}

/** Null removes the card's entry. */
export async function writeScopeSuggestion(
  slug: string,
  cardId: string,
  entry: ScopeSuggestion | ScopeDismissal | null,
): Promise<void> {
  await changeEntry(slug, cardId, () => entry ?? undefined);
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

/** Keeps what the team cloud thinks of a card. It thinks for a while, and a person may have decided meanwhile. */
export async function suggestScope(
  slug: string,
  cardId: string,
  suggestion: ScopeSuggestion | null,
): Promise<void> {
  await changeEntry(slug, cardId, (earlier) =>
    earlier && isDismissal(earlier) ? earlier : (suggestion ?? undefined),
  );
}

export function dismissScopeSuggestion(slug: string, cardId: string): Promise<void> {
  return writeScopeSuggestion(slug, cardId, { dismissed: true, dismissedAt: new Date().toISOString() });
}
