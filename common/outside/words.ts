import { oneLine } from "../one-line.js";

/**
 * Every text by people outside the team must go through these functions, for example e-mails, issues, tickets and
 * comments. Then the screen, a card's title and its prompt have the same words. For HTML, use `outsideHtml`.
 */

const LINE_ENDS = /\r\n?|[\v\f\u0085\u2028\u2029]/g;
/**
 * Invisible characters. Leaves out joiners, because they are part of emoji and of the spelling of Persian and Hindi.
 */
const UNSEEN = /(?![\n\t\u200C\u200D])(?:[\p{Cc}\p{Cf}]|[\u{E0100}-\u{E01EF}])/gu;

/** Removes invisible characters, because a model would read them like any others. */
export function outsideText(text: string): string {
  return text.replace(LINE_ENDS, "\n").replace(UNSEEN, "");
}

/** Like `outsideText`, but returns one line. For senders, subjects, and names of people and files. */
export function outsideLine(text: string): string {
  return oneLine(outsideText(text));
}
