import type { PagePiece } from "./page-text.js";
import type { Rule } from "./struck-words.js";

interface WrittenPage<Field> {
  pieces: readonly PagePiece[];
  fields: readonly Field[];
  rules: readonly Rule[];
  width: number;
}

/**
 * Mirrors a page in Hebrew or Arabic, so that its lines and columns start at the left like those of all other pages.
 * Also sorts the words of each line, because many programs draw them from the left, which is the end of the sentence.
 */
export function mirrorRightToLeft<Field extends { rect?: readonly number[] }>(
  page: WrittenPage<Field>,
): WrittenPage<Field> {
  const { pieces, fields, rules, width } = page;
  if (!isFromRight(pieces)) return page;
  return {
    pieces: linesOf(pieces.map((piece) => mirrored(piece, width))).flatMap(inOrder),
    fields: fields.map((field) => {
      const [left = 0, bottom = 0, right = 0, top = 0] = field.rect ?? [];
      return { ...field, rect: [width - right, bottom, width - left, top] };
    }),
    rules: rules.map((rule) => ({ ...rule, left: width - rule.right, right: width - rule.left })),
    width,
  };
}

function isFromRight(pieces: readonly PagePiece[]): boolean {
  const text = pieces.map(({ str }) => str).join("");
  const count = (letters: RegExp) => text.match(letters)?.length ?? 0;
  return count(/[\p{Script=Hebrew}\p{Script=Arabic}]/gu) > count(/\p{Script=Latin}/gu);
}

/**
 * If the gap between two words is wider than this, relative to the font size, there is a space between them, even if
 * the PDF doesn't contain it.
 */
const BLANK = 0.15;
const DRAWN_LETTERS = /[\ufb50-\ufdff\ufe70-\ufefe]/g;
const BRACKETS: Readonly<Record<string, string>> = { "(": ")", ")": "(", "[": "]", "]": "[" };

function mirrored(piece: PagePiece, width: number): PagePiece {
  const [a = 0, b = 0, c = 0, d = 0, left = 0, base = 0] = piece.transform;
  const transform = [a, b, c, d, width - left - piece.width, base];
  // A single bracket is stored as it looks, so it must be mirrored too. Arabic letters may be stored in the form in
  // which they are drawn, so replace them with ordinary ones.
  const str = BRACKETS[piece.str] ?? piece.str.replace(DRAWN_LETTERS, (letter) => letter.normalize("NFKC"));
  return { ...piece, transform, str };
}

function linesOf(pieces: readonly PagePiece[]): PagePiece[][] {
  const lines: PagePiece[][] = [[]];
  for (const piece of pieces) {
    lines.at(-1)?.push(piece);
    if (piece.hasEOL) lines.push([]);
  }
  return lines;
}

function inOrder(line: readonly PagePiece[]): PagePiece[] {
  const words = line.filter(({ str }) => str.trim()).toSorted((one, other) => leftOf(one) - leftOf(other));
  if (words.length === 0) return [...line];
  const hasEnd = line.some(({ hasEOL }) => hasEOL);
  return words.map((word, at) => {
    const before = words[at - 1];
    const isApart = before && leftOf(word) - leftOf(before) - before.width > BLANK * (word.transform[0] ?? 0);
    const hasEOL = hasEnd && at === words.length - 1;
    return { ...word, hasEOL, str: isApart ? ` ${word.str.trimStart()}` : word.str };
  });
}

const leftOf = ({ transform }: PagePiece) => transform[4] ?? 0;
