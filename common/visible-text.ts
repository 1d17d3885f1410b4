/** What moves letters about without being seen: direction marks, overrides and isolates. */
const INVISIBLE = /[\p{Cc}\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/gu;

/**
 * A text from a folder that nobody has approved yet, with everything in it that could hide or reorder its words
 * written out: a bell becomes \u0007. Line feeds and tabs stay.
 */
export function escapeInvisibleChars(text: string): string {
  return text.replace(/\r\n/g, "\n").replace(INVISIBLE, (char) => {
    if (char === "\n" || char === "\t") return char;
    return `\\u${char.charCodeAt(0).toString(16).toUpperCase().padStart(4, "0")}`;
  });
}
