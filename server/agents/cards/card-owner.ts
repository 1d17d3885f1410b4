import type { Card } from "../../../common/records/board.js";
import type { CardOwner } from "../../../common/records/session.js";
import type { AgentsContext } from "../context.js";

type Named = Pick<Card, "primaryAssigneeName" | "primaryAssigneeSub" | "primaryAssigneeUserId">;

/**
 * The person that is named on a card. Null if there is none. The name is from the team cloud, from git or from the
 * computer.
 */
export function ownerOf({ primaryAssigneeName: name, primaryAssigneeSub: sub }: Named): CardOwner | null {
  return name ? { name, ...(sub && { sub }) } : null;
}

export function isSameOwner(one: CardOwner, other: CardOwner): boolean {
  return one.sub && other.sub ? one.sub === other.sub : one.name === other.name;
}

/**
 * Returns who has taken a card over from this machine. Null if nobody has, or if that can't be known. Compares the
 * card's owner with those that this machine wrote on the card, and asks no service, so that hooks can call this. If the
 * card is assigned in Teamwork, compares only the account id (`sub`), because a colleague's start then changes nothing
 * else.
 */
export function takenOverBy(card: Named, takenAs: readonly CardOwner[] | null | undefined): CardOwner | null {
  const owner = ownerOf(card);
  if (!owner || !takenAs?.length) return null;
  const isAssigned = (card.primaryAssigneeUserId ?? null) !== null;
  const known = isAssigned ? takenAs.filter(({ sub }) => sub && owner.sub) : takenAs;
  return known.length === 0 || known.some((own) => isSameOwner(own, owner)) ? null : owner;
}

/**
 * Returns the name of the colleague who has taken a card over. Returns "Somebody else" if Teamwork still assigns the
 * card to this user, because the card then shows this user's name, or if Teamwork doesn't say who this user is.
 */
export async function nameOfOther(
  { teamwork }: Pick<AgentsContext, "teamwork">,
  { primaryAssigneeUserId: assigned }: Named,
  owner: CardOwner,
): Promise<string> {
  if ((assigned ?? null) === null) return owner.name;
  const person = await teamwork.me().catch(() => null);
  return person && String(person.id) !== String(assigned) ? owner.name : "Somebody else";
}
