/** Splits a text, trims its parts and removes the empty ones. */
export function partsOf(text: string, separator: "\n" | ","): string[] {
  return text
    .split(separator)
    .map((part) => part.trim())
    .filter(Boolean);
}
