/**
 * Finds an element in one of a session's lists. If there is none with this id, throws an error for the user, such as
 * "Note not found: <id>".
 */
export function findMember<T extends { id: string }>(members: readonly T[], id: string, what: string): T {
  const member = members.find((candidate) => candidate.id === id);
  if (!member) throw new Error(`${what} not found: ${id}`);
  return member;
}

export function removeMember<T extends { id: string }>(members: T[], id: string): T | undefined {
  const at = members.findIndex((candidate) => candidate.id === id);
  return at < 0 ? undefined : members.splice(at, 1)[0];
}
