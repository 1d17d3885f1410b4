import { ownerSubject } from "../../common/owner-subject.js";

/** A team member, as the team cloud describes them. */
export interface CloudMember {
  name: string;
  picture: string | null;
  color: string | null;
  /** The member's user id at the identity service. Null if the service doesn't know them. */
  quellanSub: string | null;
}

export interface AssignedCard {
  primaryAssigneeSub?: string | null;
  primaryAssigneeName?: string | null;
  primaryAssigneeUserId?: string | number | null;
  assignee?: string | null;
}

export function findCloudMemberByName<Member extends Pick<CloudMember, "name">>(
  members: readonly Member[] | undefined,
  name: string | null | undefined,
): Member | null {
  const wanted = name?.trim().toLowerCase();
  if (!wanted) return null;
  return members?.find((member) => member.name.trim().toLowerCase() === wanted) ?? null;
}

export function cardAssigneeName(
  card: AssignedCard,
  membersBySub: ReadonlyMap<string, Pick<CloudMember, "name">>,
): string | null {
  const member = membersBySub.get(ownerSubject(card) ?? "");
  return member?.name ?? (card.primaryAssigneeName || card.assignee || null);
}
