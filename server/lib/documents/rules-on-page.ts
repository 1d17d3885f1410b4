import { OPS, type PDFPageProxy, Util } from "pdfjs-dist/legacy/build/pdf.mjs";
import type { Rule } from "./struck-words.js";

/** A page with more lines than this is a drawing, such as a map. Nothing on it counts as struck out. */
const MAX_RULES = 10_000;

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
