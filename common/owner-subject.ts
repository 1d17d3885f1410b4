interface Named {
  primaryAssigneeUserId?: number | string | null | undefined;
  primaryAssigneeSub?: string | null | undefined;
}

/**
 * The subject by which people know whose a card is. On one that is assigned in Teamwork, the assignment says that, and the
 * subject only whose agent came to it last.
 */
export function ownerSubject(card: Named): string | null {
  return (card.primaryAssigneeUserId ?? null) === null ? card.primaryAssigneeSub || null : null;
}
