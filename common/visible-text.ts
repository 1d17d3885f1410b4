/** Control characters, and invisible marks that change the direction of text. */
const INVISIBLE = /[\p{Cc}\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/gu;

/**
 * Makes characters visible that could hide or reorder words, for texts from a folder that the user hasn't approved yet.
 * A bell becomes \u0007. Line feeds and tabs stay.
 */
export function escapeInvisibleChars(text: string): string {
  return text.replace(/\r\n/g, "\n").replace(INVISIBLE, (char) => {
    if (char === "\n" || char === "\t") return char;
    return `\\u${char.charCodeAt(0).toString(16).toUpperCase().padStart(4, "0")}`;
  });
}
