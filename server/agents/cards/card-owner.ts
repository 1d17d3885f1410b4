import type { Card } from "../../../common/records/board.js";
import type { CardOwner } from "../../../common/records/session.js";
import type { AgentsContext } from "../context.js";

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
 * that hooks can tell. A name that Teamwork knows is an assignment, which people change by hand: there only a subject tells,
 * which each start writes and each change by hand clears.
 */
export function takenOverBy(card: Named, takenAs: readonly CardOwner[] | null | undefined): CardOwner | null {
  const owner = ownerOf(card);
  if (!owner || !takenAs?.length) return null;
  const isAssigned = (card.primaryAssigneeUserId ?? null) !== null;
  const known = isAssigned ? takenAs.filter(({ sub }) => sub && owner.sub) : takenAs;
  return known.length === 0 || known.some((own) => isSameOwner(own, owner)) ? null : owner;
}

/** How the person here reads of that colleague. Somebody can start a card that stays assigned to another one. */
export async function nameOfOther(
  { teamwork }: Pick<AgentsContext, "teamwork">,
  { primaryAssigneeUserId: assigned }: Named,
  owner: CardOwner,
): Promise<string> {
  if ((assigned ?? null) === null) return owner.name;
  const person = await teamwork.me().catch(() => null);
  return person && String(person.id) !== String(assigned) ? owner.name : "Somebody else";
}
