import { ownerSubject } from "../../common/owner-subject.js";

/** The fields of a card that say who owns it. */
export interface OwnedCard {
  primaryAssigneeName?: string | null;
  assignee?: string | null;
  /** The owner's id at the identity service. */
  primaryAssigneeSub?: string | null;
  /** The owner's id at Teamwork. */
  primaryAssigneeUserId?: string | number | null;
}

/** The user's name and ids, as far as the connected services know them. */
export interface Me {
  teamworkId: number | null;
  name: string;
  sub: string | null;
}

export type OwnerFilter =
  { kind: "everyone" } | { kind: "mine" } | { kind: "unassigned" } | { kind: "person"; name: string };

export interface OwnerCount {
  name: string;
  count: number;
}

export function cardOwnerName(card: OwnedCard): string | null {
  return card.primaryAssigneeName || card.assignee || null;
}

export function isMeKnown(me: Me): boolean {
  return me.teamworkId !== null || me.name.trim() !== "" || !!me.sub;
}

export function cardMatchesMe(card: OwnedCard, me: Me): boolean {
  // Compares the ids of the identity service first, because they are reliable. A name is only a guess.
  const subject = ownerSubject(card);
  if (me.sub && subject) return me.sub === subject;
  const teamworkId = card.primaryAssigneeUserId ?? "";
  if (me.teamworkId !== null && teamworkId !== "" && String(me.teamworkId) === String(teamworkId))
    return true;
  const name = me.name.trim().toLowerCase();
  return name !== "" && (cardOwnerName(card)?.toLowerCase().includes(name) ?? false);
}

export function anyCardMatchesMe(cards: readonly OwnedCard[], me: Me): boolean {
  return cards.some((card) => cardMatchesMe(card, me));
}

/** Returns the names of the owners, sorted. If a name occurs in several letter cases, lists only the first spelling. */
export function ownerNames(cards: readonly OwnedCard[]): string[] {
  const names = new Map<string, string>();
  for (const card of cards) {
    const name = cardOwnerName(card)?.trim();
    if (name && !names.has(name.toLowerCase())) names.set(name.toLowerCase(), name);
  }
  return [...names.values()].sort((a, b) => a.localeCompare(b));
}

/** Returns how many cards each owner has. The owner with the most cards comes first. */
export function ownerCounts<Card extends OwnedCard>(
  cards: readonly Card[],
  nameOf: (card: Card) => string | null = cardOwnerName,
): OwnerCount[] {
  const counts = new Map<string, number>();
  for (const card of cards) {
    const name = nameOf(card);
    if (name) counts.set(name, (counts.get(name) ?? 0) + 1);
  }
  return [...counts]
    .map(([name, count]) => ({ name, count }))
    .sort((a, b) => b.count - a.count || a.name.localeCompare(b.name));
}

export function unassignedCount(cards: readonly OwnedCard[]): number {
  return cards.filter((card) => cardOwnerName(card) === null).length;
}

export function cardMatchesOwnerFilter<Card extends OwnedCard>(
  card: Card,
  filter: OwnerFilter,
  me: Me,
  nameOf: (card: Card) => string | null = cardOwnerName,
): boolean {
  switch (filter.kind) {
    case "everyone":
      return true;
    case "mine":
      return cardMatchesMe(card, me);
    case "person":
      return nameOf(card) === filter.name;
    case "unassigned":
      return cardOwnerName(card) === null;
  }
}

/** Returns the text with which a board's filter is stored. */
export function ownerFilterKey(filter: OwnerFilter): string {
  return filter.kind === "person" ? `person:${filter.name}` : filter.kind;
}

/** Parses a stored filter. Defaults to everybody's cards, because a user who sees too few cards can't know why. */
export function parseOwnerFilter(text: string | null | undefined): OwnerFilter {
  if (text === "mine" || text === "unassigned") return { kind: text };
  if (text?.startsWith("person:")) return { kind: "person", name: text.slice("person:".length) };
  return { kind: "everyone" };
}

/**
 * Resets a filter for a person who no longer has cards. The menu doesn't offer that person, so the filter would hide
 * all cards for good.
 */
export function ownerFilterOrEveryone(filter: OwnerFilter, counts: readonly OwnerCount[]): OwnerFilter {
  const isGone = filter.kind === "person" && !counts.some(({ name }) => name === filter.name);
  return isGone ? { kind: "everyone" } : filter;
}
