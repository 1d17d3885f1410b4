/** Returns a name from an address, both as it is and decoded. */
export function spellingsOf(name: string): string[] {
  try {
    return [name, decodeURIComponent(name)];
  } catch {
    return [name];
  }
}
