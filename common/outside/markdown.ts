import { outsideText } from "./words.js";

const FENCE = /^ {0,3}(`{3,}(?=[^`]*$)|~{3,})/;
const INDENTED = /^(?: {4}|\t)/;
const BEGINS_BLOCK = /^ {0,3}<!--/;
/** A link that leads nowhere is the other way to write a comment. */
const LINK_COMMENT = /^ {0,3}\[[^\]]+\]: *(?:#|<>)[ \t]/;
const [OPENING, END] = ["<!--", "-->"] as const;

/**
 * The words of somebody's Markdown, without the comments in it: nobody who reads an issue sees them, and an agent would. In
 * code they are shown, and stay.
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

/** Of each line, whether a comment that begins in it ends in the same paragraph. */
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

/** `mayGoOn`: a comment that doesn't end in this line goes on in the next ones. */
function withoutComments(line: string, mayGoOn: boolean): { words: string; isOpen: boolean } {
  let words = "";
  let at = 0;
  /** What isn't behind one place isn't behind a later one. */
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
