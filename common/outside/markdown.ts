import { outsideText } from "./words.js";

const FENCE = /^ {0,3}(`{3,}(?=[^`]*$)|~{3,})/;
const INDENTED = /^(?: {4}|\t)/;
const BEGINS_BLOCK = /^ {0,3}<!--/;
/** A link without a target, such as "[//]: # (text)", is another way to write a comment. */
const LINK_COMMENT = /^ {0,3}\[[^\]]+\]: *(?:#|<>)[ \t]/;
const [OPENING, END] = ["<!--", "-->"] as const;

/**
 * Returns Markdown from outside without its comments. People don't see them in an issue, but an agent would read them.
 * Inside code, comments are visible and stay.
 */
export function outsideMarkdown(text: string): string {
  const lines = outsideText(text).split("\n");
  const endsInParagraph = linesBeforeEnd(lines);
  const kept: string[] = [];
  let fence = "";
  let isComment = false;
  for (const [index, whole] of lines.entries()) {
    const end = isComment ? whole.indexOf(END) : -1;
    if (isComment && end < 0) continue;
    const line: string = isComment ? whole.slice(end + END.length) : whole;
    if (fence || (!isComment && isCode(line, kept.at(-1)))) {
      const mark = FENCE.exec(line)?.[1] ?? "";
      if (!fence) fence = mark;
      else if (mark.startsWith(fence) && line.trim() === mark) fence = "";
      kept.push(line);
      continue;
    }
    const mayGoOn = BEGINS_BLOCK.test(line) || endsInParagraph[index] === true;
    const shown = LINK_COMMENT.test(line) ? { words: "", isOpen: false } : withoutComments(line, mayGoOn);
    isComment = shown.isOpen;
    if (shown.words.trim() || !whole.trim()) kept.push(shown.words);
  }
  return kept.join("\n");
}

const isCode = (line: string, before = "") =>
  FENCE.test(line) || (INDENTED.test(line) && (!before.trim() || INDENTED.test(before)));

/** For each line, whether a comment that starts in it ends later in the same paragraph. */
function linesBeforeEnd(lines: readonly string[]): boolean[] {
  const ends: boolean[] = [];
  let isBefore = false;
  for (let index = lines.length - 1; index >= 0; index--) {
    const line = lines[index] ?? "";
    ends[index] = isBefore;
    isBefore = line.trim() !== "" && (isBefore || line.includes(END));
  }
  return ends;
}

/** Removes comments from a line. `mayGoOn` means that a comment without an end continues in the next lines. */
function withoutComments(line: string, mayGoOn: boolean): { words: string; isOpen: boolean } {
  let words = "";
  let at = 0;
  /** Signs that don't occur again in this line, so that we don't search for them repeatedly. */
  const missing = new Set<string>();
  for (const { 0: sign, index } of line.matchAll(/`+|<!--/g)) {
    if (index < at || missing.has(sign)) continue;
    words += line.slice(at, index);
    at = index;
    const isOpening = sign === OPENING;
    const end = line.indexOf(isOpening ? END : sign, index + sign.length);
    if (isOpening && end < 0 && mayGoOn) return { words, isOpen: true };
    if (end < 0) missing.add(sign);
    if (end < 0) continue;
    at = end + (isOpening ? END : sign).length;
    if (!isOpening) words += line.slice(index, at);
  }
  return { words: words + line.slice(at), isOpen: false };
}
