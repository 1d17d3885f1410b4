/** A name out of an address: as it stands there, and without escapes. */
export function spellingsOf(name: string): string[] {
  try {
    return [name, decodeURIComponent(name)];
  } catch {
    return [name];
  }
}
