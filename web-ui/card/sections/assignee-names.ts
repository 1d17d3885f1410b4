const MAX_SUGGESTIONS = 30;

const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

/** Returns the names in a card's assignee text. If a name occurs twice, the first spelling counts. */
export function splitAssigneeNames(text: string): string[] {
  const names: string[] = [];
  for (const part of text.split(",")) {
    const name = part.trim();
    if (name && !names.some((known) => isSame(known, name))) names.push(name);
  }
  return names;
}

export function joinAssigneeNames(names: readonly string[]): string {
  return names.join(", ");
}

/** Returns the assignee text with a name added. Null if the name is blank or already listed. */
export function withAssignee(names: readonly string[], added: string): string | null {
  const name = added.trim();
  if (!name || names.some((known) => isSame(known, name))) return null;
  return joinAssigneeNames([...names, name]);
}

export interface TeamPerson {
  id: number;
  name: string;
  email?: string | null;
}

export function suggestPeople<Person extends TeamPerson>(
  people: readonly Person[],
  names: readonly string[],
  search: string,
): Person[] {
  const words = search.trim().toLowerCase();
  return people
    .filter(({ name }) => name && !names.some((known) => isSame(known, name)))
    .filter(({ name, email }) => [name, email ?? ""].some((text) => text.toLowerCase().includes(words)))
    .slice(0, MAX_SUGGESTIONS);
}

/** Whether a name is the user's own name in Teamwork. */
export function isOwnName(name: string, ownName: string): boolean {
  return ownName !== "" && name.toLowerCase().includes(ownName.toLowerCase());
}
