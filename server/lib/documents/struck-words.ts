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
/**
 * How far above a text's baseline a line must be to strike out the text, relative to the font size. An underline is
 * lower.
 */
const THROUGH = [0.15, 0.5] as const;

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
