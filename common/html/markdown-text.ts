import { decodeReferences } from "./references.js";

/**
 * Characters that Markdown could interpret in the middle of a line. Also matches addresses, so that they stay
 * unchanged.
 */
const MARKS =
  /\b(?:https?:\/\/|www\.)\S+|&#?\w+;|\\(?=[!-/:-@[-`{-~])|[*`[]|<(?=[a-z/!?])|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])|~(?=~)|(?<=~)~/giu;
/**
 * Characters that Markdown only interprets at the start of a line, as in list entries, headings, quotes, and the lines
 * below a heading or a table's first row.
 */
const BEGINNING = /^(\s*)(?=(?:[-+]|#{1,6})(?:\s|$)|>|=+\s*$|[-|:][-|:\s]*$)/;
const NUMBER = /^(\s*\d{1,9})(?=[.)](?:\s|$))/;

/** Escapes words so that Markdown shows them unchanged, such as "90*200 cm", "1. January" or "* plus VAT". */
export function markdownText(words: string, isLineStart: boolean): string {
  const text = words.replace(MARKS, (mark) => (isPlain(mark) ? mark : `\\${mark}`));
  return isLineStart ? text.replace(BEGINNING, "$1\\").replace(NUMBER, "$1\\") : text;
}

const isPlain = (found: string) =>
  found.startsWith("&") ? decodeReferences(found) === found : /^\w/.test(found) && found !== "_";

/** Removes the Markdown from a line and returns its words. */
export function wordsOfMarkdown(line: string): string {
  return line
    .replace(/\[([^[\]]*)\]\([^()\s]*\)/g, "$1")
    .replace(/\\([!-/:-@[-`{-~])|\*+(?=\S)|(?<=\S)\*+|`/g, "$1")
    .trim();
}
