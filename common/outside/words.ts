import { oneLine } from "../one-line.js";

/**
 * The one gate for words of people who are not of the team: mails, issues, tickets, comments. Screen, title and prompt
 * then hold the same words. HTML comes through `outsideHtml`.
 */

const LINE_ENDS = /\r\n?|[\v\f\u0085\u2028\u2029]/g;
/** Joiners belong to emoji, and to the spelling of Persian and Hindi. */
const UNSEEN = /(?![\n\t\u200C\u200D])(?:[\p{Cc}\p{Cf}]|[\u{E0100}-\u{E01EF}])/gu;

/** A text without the letters that nobody sees: a model reads them like any others. */
export function outsideText(text: string): string {
  return text.replace(LINE_ENDS, "\n").replace(UNSEEN, "");
}

/** The same on one line: for senders, subjects, and names of people and files. */
export function outsideLine(text: string): string {
  return oneLine(outsideText(text));
}
