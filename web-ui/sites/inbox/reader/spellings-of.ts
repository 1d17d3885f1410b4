/** Returns a name from an address both as it is and decoded, because what it refers to may be named either way. */
export function spellingsOf(name: string): string[] {
  try {
    return [name, decodeURIComponent(name)];
  } catch {
    return [name];
  }
}
