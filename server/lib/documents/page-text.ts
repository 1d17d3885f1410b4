/** A stretch of text on a page of a PDF, as far as its place matters. */
export interface PagePiece {
  str: string;
  /** Where it stands: the last two numbers are the distances from the left and from the bottom. */
  transform: readonly number[];
  width: number;
  hasEOL: boolean;
}

/**
 * In points. What stands further apart belongs to two columns. Between a text that fills its cell and the mark beside it
 * there is no more than the table's own margins.
 */
const WIDE_GAP = { words: 15, mark: 5 };
const MARK_LETTERS = 3;
/** How far apart the words of a justified line may be, in sizes of its type. */
const JUSTIFIED_GAP = 2;
const LETTER_WIDTH = 5;
/** A text that begins so much higher is the next column of a page, and no cell of a row. */
const NEXT_COLUMN = { rise: 100, letters: 20 };
/** In points. Where the row above begins so much further to the left, the first cell is one with that of the row above. */
const FIRST_CELL = 60;
/** No page has more; a drawing may lie anywhere. */
const MAX_COLUMNS = 500;

/**
 * The text of a page. What stands apart from the words before it is put where it stands on the page, since a mark in a
 * table means nothing without its column.
 */
export function pageText(pieces: readonly PagePiece[]): string {
  const letterWidth = narrowestLetter(pieces);
  let text = "";
  let line = "";
  let end = Number.POSITIVE_INFINITY;
  let height = 0;
  let left = Number.POSITIVE_INFINITY;
  const justified = justifiedWords(pieces);
  for (const piece of pieces) {
    const { str, transform, width, hasEOL } = piece;
    if (str.trim()) {
      const [, , , , start = 0, bottom = 0] = transform;
      const isNextColumn = bottom - height > NEXT_COLUMN.rise && str.length > NEXT_COLUMN.letters;
      if (!line.trim()) {
        if (bottom >= height || start - left <= FIRST_CELL) left = start;
        else if (isMark(piece)) end = left;
      }
      const gap = isMark(piece) ? WIDE_GAP.mark : WIDE_GAP.words;
      // A cell of several lines has the mark beside it on a line of its own.
      if (start - end > gap && !isNextColumn && !justified.has(piece)) {
        line = line.trimEnd();
        const column = Math.min(Math.round(start / letterWidth), MAX_COLUMNS);
        line = line.padEnd(Math.max(column, line.length + 2));
      }
      end = start + width;
      height = bottom;
    }
    line += str;
    if (!hasEOL) continue;
    text += `${line}\n`;
    line = "";
  }
  return (text + line).trim();
}

/** What follows the first word of a line that was drawn out to the margin: there all gaps are the same, and not wide. */
function justifiedWords(pieces: readonly PagePiece[]): Set<PagePiece> {
  const found = new Set<PagePiece>();
  let words: PagePiece[] = [];
  for (const piece of pieces) {
    if (piece.str.trim()) words.push(piece);
    // The last line of a page has no end.
    if (!piece.hasEOL && piece !== pieces.at(-1)) continue;
    if (isJustified(words)) for (const word of words.slice(1)) found.add(word);
    words = [];
  }
  return found;
}

function isJustified(words: readonly PagePiece[]): boolean {
  // A word may come in several pieces.
  const gaps = words
    .map((word, at) => leftOf(word) - rightOf(words[at - 1] ?? word))
    .slice(1)
    .filter((gap) => Math.abs(gap) > 1);
  const [first = 0] = gaps;
  const isEven = gaps.length > 1 && gaps.every((gap) => Math.abs(gap - first) < 1);
  const letters = words[0]?.transform[0] ?? 0;
  return isEven && first < JUSTIFIED_GAP * letters && !words.every(isMark);
}

const isMark = ({ str }: PagePiece) => str.trim().length <= MARK_LETTERS;
const rightOf = (piece: PagePiece) => leftOf(piece) + piece.width;
const leftOf = ({ transform }: PagePiece) => transform[4] ?? 0;

/** With wider letters, a long first cell would push what follows it out of its column. */
function narrowestLetter(pieces: readonly PagePiece[]): number {
  let narrowest = LETTER_WIDTH;
  for (const { str, width } of pieces)
    if (str.trim().length >= 3 && width > 0) narrowest = Math.min(narrowest, width / str.length);
  return narrowest;
}

/** How much there is to read: what only keeps columns apart doesn't count. */
export const lengthOfWords = (text: string) => text.replace(/ {2,}/g, " ").length;
