import { decodeReferences } from "./references.js";

/** What could be read as a mark of Markdown in the middle of a line, and addresses, which have none. */
const MARKS =
  /\b(?:https?:\/\/|www\.)\S+|&#?\w+;|\\(?=[!-/:-@[-`{-~])|[*`[]|<(?=[a-z/!?])|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])|~(?=~)|(?<=~)~/giu;
/** And at its beginning: entries, headings, quotes, and the lines below a heading or the first row of a table. */
const BEGINNING = /^(\s*)(?=(?:[-+]|#{1,6})(?:\s|$)|>|=+\s*$|[-|:][-|:\s]*$)/;
const NUMBER = /^(\s*\d{1,9})(?=[.)](?:\s|$))/;

/** Words that read in Markdown as they are: "90*200 cm", "1. January", "* plus VAT". */
export function markdownText(words: string, isLineStart: boolean): string {
  const text = words.replace(MARKS, (mark) => (isPlain(mark) ? mark : `\\${mark}`));
  return isLineStart ? text.replace(BEGINNING, "$1\\").replace(NUMBER, "$1\\") : text;
}

const isPlain = (found: string) =>
  found.startsWith("&") ? decodeReferences(found) === found : /^\w/.test(found) && found !== "_";

/** The words of a line of Markdown. */
export function wordsOfMarkdown(line: string): string {
  return line
    .replace(/\[([^[\]]*)\]\([^()\s]*\)/g, "$1")
    .replace(/\\([!-/:-@[-`{-~])|\*+(?=\S)|(?<=\S)\*+|`/g, "$1")
    .trim();
}
