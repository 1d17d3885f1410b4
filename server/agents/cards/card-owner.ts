import type { Card } from "../../../common/records/board.js";
import type { CardOwner } from "../../../common/records/session.js";

type Named = Pick<Card, "primaryAssigneeName" | "primaryAssigneeSub" | "primaryAssigneeUserId">;

/** Whom the team reads on a card, by the name that the team cloud, git or the computer knows. */
export function ownerOf({ primaryAssigneeName: name, primaryAssigneeSub: sub }: Named): CardOwner | null {
  return name ? { name, ...(sub && { sub }) } : null;
}

export function isSameOwner(one: CardOwner, other: CardOwner): boolean {
  return one.sub && other.sub ? one.sub === other.sub : one.name === other.name;
}

/**
 * Who has taken a card over from this machine, which had written other names on it; null for nobody. It asks no service, so
 * that hooks can tell. A name that Teamwork knows is an assignment, which people change by hand.
 */
export function takenOverBy(card: Named, takenAs: readonly CardOwner[] | null | undefined): CardOwner | null {
  const owner = (card.primaryAssigneeUserId ?? null) === null ? ownerOf(card) : null;
  if (!owner || !takenAs?.length) return null;
  return takenAs.some((own) => isSameOwner(own, owner)) ? null : owner;
}
