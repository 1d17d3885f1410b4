import type { ScopeFlag, ScopeLink, ScopeRecord, ScopeState } from "../../../common/records/scope.js";
import { isDismissal, type ScopeSuggestion, type ScopeSuggestions } from "./suggestions.js";

/** How a card relates to the scope that was agreed with the client. */
export interface CardScope {
  links: ScopeLink[];
  /**
   * The newest open flag, which marks work that seems to be at least partly outside the scope. Null if there is none.
   */
  flag: ScopeFlag | null;
  /** Items that the card seems to belong to, for the user to confirm. */
  suggestion: ScopeSuggestion | null;
  /** The titles of the items that the other fields refer to, by id. */
  itemTitles: Record<string, string>;
}

export interface CardScopeBadge {
  badge: "out" | "partial" | "linked" | "suggested";
  itemTitle: string | null;
}

export const NO_CARD_SCOPE: CardScope = { links: [], flag: null, suggestion: null, itemTitles: {} };

export function cardScopeOf(state: ScopeState, suggestions: ScopeSuggestions, cardId: string): CardScope {
  const { scope } = state;
  if (!scope) return NO_CARD_SCOPE;
  const links = state.links.filter(({ kind, ref }) => kind === "card" && ref === cardId);
  const flag = openCardFlags(state).get(cardId) ?? null;
  const suggestion = links.length > 0 ? null : liveSuggestion(scope, suggestions, cardId);
  const named = new Set([
    ...links.map(({ itemId }) => itemId),
    flag?.partialItemId,
    ...(suggestion?.itemIds ?? []),
  ]);
  const itemTitles = Object.fromEntries(
    scope.doc.items.flatMap(({ id, title }) => (named.has(id) ? [[id, title]] : [])),
  );
  return { links, flag, suggestion, itemTitles };
}

/** Returns the badge of each card, by card id. Leaves out cards without one. */
export function cardScopeBadges(
  state: ScopeState,
  suggestions: ScopeSuggestions,
): Record<string, CardScopeBadge> {
  const { scope } = state;
  if (!scope) return {};
  const titles = new Map(scope.doc.items.map(({ id, title }) => [id, title]));
  const flags = openCardFlags(state);
  const firstLinks = new Map<string, string>();
  for (const { kind, ref, itemId } of state.links) {
    if (kind === "card" && !firstLinks.has(ref)) firstLinks.set(ref, itemId);
  }

  const badgeOf = (cardId: string): CardScopeBadge | null => {
    const flag = flags.get(cardId);
    if (flag) return { badge: flag.partialItemId === null ? "out" : "partial", itemTitle: null };
    const linked = titles.get(firstLinks.get(cardId) ?? "");
    if (linked !== undefined) return { badge: "linked", itemTitle: linked };
    const suggested = titles.get(liveSuggestion(scope, suggestions, cardId)?.itemIds[0] ?? "");
    return suggested === undefined ? null : { badge: "suggested", itemTitle: suggested };
  };
  const cardIds = new Set([...flags.keys(), ...firstLinks.keys(), ...Object.keys(suggestions)]);
  return Object.fromEntries(
    [...cardIds].flatMap((cardId) => {
      const badge = badgeOf(cardId);
      return badge ? [[cardId, badge]] : [];
    }),
  );
}

/** Returns the newest open flag of each card. */
function openCardFlags({ flags }: ScopeState): Map<string, ScopeFlag> {
  const newest = new Map<string, ScopeFlag>();
  for (const flag of flags) {
    if (flag.kind !== "card" || flag.state !== "open") continue;
    const other = newest.get(flag.ref);
    if (!other || flag.createdAt > other.createdAt) newest.set(flag.ref, flag);
  }
  return newest;
}

/**
 * Returns the suggestion that the user can still confirm, without items that are no longer in the scope. Null if there
 * is none.
 */
function liveSuggestion(
  { doc, matchMode }: ScopeRecord,
  suggestions: ScopeSuggestions,
  cardId: string,
): ScopeSuggestion | null {
  const entry = Object.hasOwn(suggestions, cardId) ? suggestions[cardId] : undefined;
  if (!entry || isDismissal(entry) || matchMode !== "suggest") return null;
  const { work: _, ...suggestion } = entry;
  const itemIds = entry.itemIds.filter((wanted) => doc.items.some(({ id }) => id === wanted));
  return itemIds.length > 0 ? { ...suggestion, itemIds } : null;
}
