import { oneLine } from "./one-line.js";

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

/** Joiners belong to emoji, and to the spelling of Persian and Hindi. */
const UNSEEN = /(?![\n\t\u200C\u200D])(?:[\p{Cc}\p{Cf}]|[\u{E0100}-\u{E01EF}])/gu;

/**
 * A text of somebody who is not of the team, without the letters that nobody sees: a model reads them like any others.
 * Screen, title and prompt then hold the same words.
 */
export function visibleText(text: string): string {
  return text.replace(/\r\n?|[\v\f\u0085]/g, "\n").replace(UNSEEN, "");
}

/** The same as one line, for names and places. */
export function visibleLine(text: string): string {
  return oneLine(visibleText(text));
}
