interface Named {
  primaryAssigneeUserId?: number | string | null | undefined;
  primaryAssigneeSub?: string | null | undefined;
}

/**
 * The account id of the person who owns the card. Null if the card is assigned in Teamwork: then the assignment names
 * the owner, and the id only says whose agent worked on it last.
 */
export function ownerSubject(card: Named): string | null {
  return (card.primaryAssigneeUserId ?? null) === null ? card.primaryAssigneeSub || null : null;
}
