import { replaceSymbolCharacters } from "../../../common/documents/boxes.js";
import { raisedDigits } from "../../../common/documents/raised-digits.js";
import { markStruckWords, type Rule } from "./struck-words.js";

/** A piece of text on a page of a PDF, with its position. */
export interface PagePiece {
  str: string;
  /** The last two numbers are the distances from the left and from the bottom. */
  transform: readonly number[];
  width: number;
  hasEOL: boolean;
}

/**
 * Text after a wider gap than this, relative to the font size, is in another column. This is wider than a space, but so
 * small that it also separates two headers that fill their cells.
 */
const WIDE_GAP = 0.5;
const MARK_LETTERS = 3;
/** What comes before the text of a list's entry: a bullet, a box or a number. */
const SIGN = /^\s*[^\p{L}\s]{1,6}\s*$/u;
/** The widest gap between the words of a justified line, relative to the font size. */
const JUSTIFIED_GAP = 2;
const LIST_GAP = 1.5;
const LETTER_WIDTH = 5;
/**
 * If a text is longer than this and starts this many points higher than the text before it, it begins the next column
 * of the page and isn't a cell of the same row.
 */
const NEXT_COLUMN = { rise: 100, letters: 20 };
/**
 * If a row starts this many points further to the right than the row above, its first cell is merged with the one
 * above.
 */
const FIRST_CELL = 60;
/**
 * The highest position, in letters, at which text in a line can start. No table is wider, but a drawing can have text
 * anywhere.
 */
const MAX_COLUMNS = 500;

/**
 * Returns the text of a page. Text that is apart from the words before it keeps its horizontal position, because a mark
 * in a table means nothing without its column.
 */
export function pageText(drawn: readonly PagePiece[], rules: readonly Rule[] = []): string {
  const pieces = withoutShadows(drawn);
  const letterWidth = narrowestLetter(pieces);
  let text = "";
  let line = "";
  let end = Number.POSITIVE_INFINITY;
  let height = 0;
  let left = Number.POSITIVE_INFINITY;
  const justified = justifiedWords(pieces);
  for (const [at, piece] of pieces.entries()) {
    const { str, transform, width, hasEOL } = piece;
    if (str.trim()) {
      const [, , , , start = 0, bottom = 0] = transform;
      // Start a new line for text at another height, because the values of a printed form can follow each other without
      // a line end. Otherwise two prices would become one.
      if (line.trim() && sizeOf(piece) > 0 && Math.abs(bottom - height) > sizeOf(piece)) {
        text += `${line}\n`;
        line = "";
      }
      const isNextColumn = bottom - height > NEXT_COLUMN.rise && str.length > NEXT_COLUMN.letters;
      if (!line.trim()) {
        if (bottom >= height || start - left <= FIRST_CELL) left = start;
        else if (isMark(piece)) end = left;
      }
      const isListEntry = SIGN.test(line) && !isMark(piece) && start - end < LIST_GAP * sizeOf(piece);
      // `end` may be from the line above, because a mark next to a cell with several lines is on a line of its own.
      if (start - end > WIDE_GAP * sizeOf(piece) && !isNextColumn && !isListEntry && !justified.has(piece)) {
        line = line.trimEnd();
        const column = Math.min(Math.round(start / letterWidth), MAX_COLUMNS);
        line = line.padEnd(Math.max(column, line.length + 2));
      }
      end = start + width;
      height = bottom;
    }
    const said = markStruckWords(piece, rules);
    line += isRaised(piece, pieces[at - 1]) || isRaised(piece, pieces[at + 1]) ? raisedDigits(said) : said;
    if (!hasEOL) continue;
    text += `${line}\n`;
    line = "";
  }
  return replaceSymbolCharacters((text + line).trim());
}

/**
 * Removes the second copy of a text with a shadow, which is drawn twice at almost the same position. Otherwise 90 would
 * become 9090.
 */
function withoutShadows(pieces: readonly PagePiece[]): PagePiece[] {
  const last = new Map<string, PagePiece>();
  return pieces.map((piece) => {
    const same = last.get(piece.str);
    last.set(piece.str, piece);
    return same && isOver(piece, same) ? { ...piece, str: "" } : piece;
  });
}

function isOver(piece: PagePiece, other: PagePiece): boolean {
  const near = 0.2 * sizeOf(piece);
  const across = Math.abs(leftOf(piece) - leftOf(other));
  return across < Math.min(near, piece.width / 2) && Math.abs(baseOf(piece) - baseOf(other)) < near;
}

/**
 * Returns the words that only have wide gaps before them because their line is justified. Such a line ends at the same
 * margin as a line without gaps.
 */
function justifiedWords(pieces: readonly PagePiece[]): Set<PagePiece> {
  const lines: PagePiece[][] = [[]];
  for (const piece of pieces) {
    if (piece.str.trim()) lines.at(-1)?.push(piece);
    if (piece.hasEOL) lines.push([]);
  }
  const margins = new Set<number>();
  for (const line of lines) {
    const [end = 0] = line.slice(-1).map(rightOf);
    if (gapsIn(line).length === 0) margins.add(Math.floor(end)).add(Math.ceil(end));
  }
  const isAtMargin = (line: readonly PagePiece[]) =>
    line.slice(-1).some((piece) => margins.has(Math.round(rightOf(piece))));
  return new Set(lines.filter((line) => isEven(line) && isAtMargin(line)).flatMap((line) => line.slice(1)));
}

/**
 * Whether the gaps between the words of a line are equal and not wide. False for a single gap and for a line of marks,
 * because these may separate cells.
 */
function isEven(words: readonly PagePiece[]): boolean {
  const gaps = gapsIn(words);
  const [first = 0] = gaps;
  const isNarrow = gaps.length > 1 && first < JUSTIFIED_GAP * sizeOf(words[0]);
  return isNarrow && gaps.every((gap) => Math.abs(gap - first) < 1) && !words.every(isMark);
}

/**
 * Returns the widths of the gaps between the words of a line. Leaves out tiny gaps, because a word may consist of
 * several pieces.
 */
const gapsIn = (words: readonly PagePiece[]) =>
  words
    .map((word, at) => leftOf(word) - rightOf(words[at - 1] ?? word))
    .filter((gap, at) => at > 0 && Math.abs(gap) > 1);

/** Whether a piece is the number of a footnote, or the cents of a price, next to the other piece. */
function isRaised(piece: PagePiece, other: PagePiece | undefined): boolean {
  const size = sizeOf(other);
  if (!other || !isMark(piece) || sizeOf(piece) > 0.85 * size) return false;
  const rise = (baseOf(piece) - baseOf(other)) / size;
  const gap = Math.max(leftOf(piece) - rightOf(other), leftOf(other) - rightOf(piece)) / size;
  return rise > 0.15 && rise < 1 && gap < 0.3;
}

const sizeOf = (piece: PagePiece | undefined) => piece?.transform[0] ?? 0;
const isMark = ({ str }: PagePiece) => str.trim().length <= MARK_LETTERS;
const rightOf = (piece: PagePiece) => leftOf(piece) + piece.width;
const leftOf = ({ transform }: PagePiece) => transform[4] ?? 0;
const baseOf = ({ transform }: PagePiece) => transform[5] ?? 0;

/**
 * The letter width that columns are measured with. If it were wider, a long first cell would push what follows out of
 * its column.
 */
function narrowestLetter(pieces: readonly PagePiece[]): number {
  let narrowest = LETTER_WIDTH;
  for (const { str, width } of pieces)
    if (str.trim().length >= 3 && width > 0) narrowest = Math.min(narrowest, width / str.length);
  return narrowest;
}

/** The length of a text without the spaces that only separate columns. */
export const lengthOfWords = (text: string) => text.replace(/ {2,}/g, " ").length;
