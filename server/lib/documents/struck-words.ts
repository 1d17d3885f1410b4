import { OPS, type PDFPageProxy, Util } from "pdfjs-dist/legacy/build/pdf.mjs";
import type { PagePiece } from "./page-text.js";

/** A horizontal line on a page. */
export interface Rule {
  left: number;
  right: number;
  height: number;
  thickness: number;
}

/** Lines that strike out text are thinner than this, relative to the font size. Thicker ones are backgrounds. */
const THICKEST = 0.15;
/** A page with more lines than this is a drawing, such as a map. Nothing on it counts as struck out. */
const MAX_RULES = 10_000;
/**
 * How far above a text's baseline a line must be to strike out the text, relative to the font size. An underline is
 * lower.
 */
const THROUGH = [0.15, 0.5] as const;

/**
 * Finds the horizontal lines on a page, because a PDF strikes out text by drawing a line over it. Empty if there are
 * too many.
 */
export async function rulesOn(page: PDFPageProxy): Promise<Rule[]> {
  const { fnArray, argsArray } = await page.getOperatorList();
  const rules: Rule[] = [];
  const outer: number[][] = [];
  let matrix = [1, 0, 0, 1, 0, 0];
  for (const [at, operator] of fnArray.entries()) {
    const values = argsArray[at];
    if (operator === OPS.save || operator === OPS.paintFormXObjectBegin) outer.push(matrix);
    if (operator === OPS.restore || operator === OPS.paintFormXObjectEnd) matrix = outer.pop() ?? matrix;
    if (operator === OPS.transform) matrix = Util.transform(matrix, values);
    if (operator === OPS.paintFormXObjectBegin && values[0]) matrix = Util.transform(matrix, values[0]);
    if (operator !== OPS.constructPath) continue;
    const [left = 0, bottom = 0, right = 0, top = 0] = Util.getAxialAlignedBoundingBox(values[2], matrix);
    const thickness = top - bottom;
    if (thickness < right - left) rules.push({ left, right, height: (top + bottom) / 2, thickness });
  }
  return rules.length > MAX_RULES ? [] : rules;
}

/** Returns the text of a piece, with its struck-out words between "~~". */
export function markStruckWords({ str, transform, width }: PagePiece, rules: readonly Rule[]): string {
  const [size = 0, , , , start = 0, base = 0] = transform;
  const through = rules.filter(({ height, thickness }) => {
    const rise = (height - base) / size;
    return rise > THROUGH[0] && rise < THROUGH[1] && thickness < THICKEST * size;
  });
  if (through.length === 0) return str;
  const letter = width / str.length;
  const said = str.replace(/\S+/g, (word, at: number) => {
    const middle = start + (at + word.length / 2) * letter;
    return through.some(({ left, right }) => left < middle && right > middle) ? `~~${word}~~` : word;
  });
  return said.replace(/~~( +)~~/g, "$1");
}
