const LENGTH = 7;

/** Returns seven lower-case letters and digits, for entries of a list. */
export function drawShortId(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(LENGTH));
  return Array.from(bytes, (byte) => (byte % 36).toString(36)).join("");
}
