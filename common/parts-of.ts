/** What stands between the separators, without space around it and without what is empty. */
export function partsOf(text: string, separator: "\n" | ","): string[] {
  return text
    .split(separator)
    .map((part) => part.trim())
    .filter(Boolean);
}
