import type { PagePiece } from "./page-text.js";

interface PlacedField {
  /** Left, bottom, right and top. */
  rect?: readonly number[];
}

interface Page<Field extends PlacedField> {
  pieces: readonly PagePiece[];
  fields: readonly Field[];
  width: number;
  height: number;
}

/**
 * Rotates a page so that its text is upright. Wide tables are often written sideways, and then marks can't be matched
 * with their columns, or boxes with their texts.
 */
export function uprightPage<Field extends PlacedField>(page: Page<Field>): Page<Field> {
  let upright = page;
  for (let turns = quarterTurnsOf(page.pieces); turns > 0; turns -= 1) upright = turned(upright);
  return upright;
}

/** The number of quarter turns by which most of the text is rotated. */
function quarterTurnsOf(pieces: readonly PagePiece[]): number {
  const letters = [0, 0, 0, 0];
  for (const { str, transform } of pieces) {
    const [across = 0, up = 0] = transform;
    const turns = (Math.round(Math.atan2(up, across) / (Math.PI / 2)) + 4) % 4;
    letters[turns] = (letters[turns] ?? 0) + str.trim().length;
  }
  return letters.indexOf(Math.max(...letters));
}

function turned<Field extends PlacedField>({ pieces, fields, width, height }: Page<Field>): Page<Field> {
  return {
    pieces: pieces.map((piece) => {
      const [a = 0, b = 0, c = 0, d = 0, left = 0, bottom = 0] = piece.transform;
      return { ...piece, transform: [b, -a, d, -c, bottom, width - left] };
    }),
    fields: fields.map((field) => {
      const [left = 0, bottom = 0, right = 0, top = 0] = field.rect ?? [];
      return { ...field, rect: [bottom, width - right, top, width - left] };
    }),
    width: height,
    height: width,
  };
}
