/**
 * A text without those characters at its end. An expression such as /\/+$/ looks for the end anew at each slash, which
 * takes minutes where somebody has written a million of them.
 */
export function withoutEnd(text: string, characters: string): string {
  let end = text.length;
  while (end > 0 && characters.includes(text.charAt(end - 1))) end--;
  return text.slice(0, end);
}

/** An address to which a path can be added. */
export function withoutTrailingSlashes(url: string): string {
  return withoutEnd(url.trim(), "/");
}
