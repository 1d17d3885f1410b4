/**
 * Removes all of the given characters from the end of a text. A regular expression such as /\/+$/ would start over at
 * each slash, which takes minutes for a text with a million of them.
 */
export function withoutEnd(text: string, characters: string): string {
  let end = text.length;
  while (end > 0 && characters.includes(text.charAt(end - 1))) end--;
  return text.slice(0, end);
}

/** Removes the slashes at the end of an address, so that a path can be added. */
export function withoutTrailingSlashes(url: string): string {
  return withoutEnd(url.trim(), "/");
}
