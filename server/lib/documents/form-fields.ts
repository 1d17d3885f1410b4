import type { PagePiece } from "./page-text.js";

/** A field of a PDF form, with the properties that we need. */
interface FormField {
  subtype?: string;
  /** Text that was typed onto a page without fields. */
  contentsObj?: { str: string };
  fieldType?: string;
  checkBox?: boolean;
  radioButton?: boolean;
  /** What the user has typed or chosen. "Off" for a box that isn't ticked. Null if nobody has touched the field. */
  fieldValue?: unknown;
  /** The value that the field has if this radio button is chosen. */
  buttonValue?: string | null;
  options?: { exportValue: string; displayValue: string }[];
  hidden?: boolean;
  /** Left, bottom, right and top. */
  rect?: readonly number[];
}

/** Ignores all fields after this many, because each field has to be compared with all texts of its page. */
const MAX_FIELDS = 1_000;
const LETTER_POINTS = 10;

/**
 * Adds the values of a form to the texts of its page, which don't include them. Otherwise a contract would say
 * "Hosting" and "Price", but neither whether it was ordered nor how much it costs.
 */
export function withFormFields(pieces: readonly PagePiece[], fields: readonly FormField[]): PagePiece[] {
  const filled = [...pieces];
  for (const field of fields.slice(0, MAX_FIELDS)) {
    const str = field.hidden ? "" : textOf(field);
    const [left = 0, bottom = 0, right = 0, top = 0] = field.rect ?? [];
    if (!str) continue;
    const width = Math.max(right - left, (str.length * LETTER_POINTS) / 2);
    const isBeside = (piece: PagePiece) =>
      isText(piece) && topOf(piece) > bottom + 1 && baseOf(piece) < top - 1;
    // Take the nearest text, because another column of the page may have text at the same height.
    const distanceOf = (piece: PagePiece) =>
      leftOf(piece) > left ? leftOf(piece) - right : left - leftOf(piece) - piece.width;
    const [neighbour] = filled.filter(isBeside).sort((a, b) => distanceOf(a) - distanceOf(b));
    const at = neighbour ? filled.indexOf(neighbour) : -1;
    const base = neighbour ? baseOf(neighbour) : bottom;
    const placed = {
      str,
      width,
      transform: [LETTER_POINTS, 0, 0, LETTER_POINTS, left, base],
      hasEOL: false,
    };
    // Keep a space between the value and the text next to it. Otherwise a number in that text would change a price.
    if (neighbour && leftOf(neighbour) > left) {
      const blank = filled[at - 1]?.hasEOL === false ? " " : "";
      filled.splice(at, 0, { ...placed, str: `${blank}${str} ` });
    } else if (neighbour) {
      const { hasEOL } = neighbour;
      const after = { ...placed, str: ` ${str}${hasEOL ? "" : " "}`, hasEOL };
      filled.splice(at, 1, { ...neighbour, hasEOL: false }, after);
    } else {
      const below = filled.findIndex((piece) => isText(piece) && baseOf(piece) < bottom);
      const end = below < 0 && filled.pop();
      if (end) filled.push({ ...end, hasEOL: true });
      filled.splice(below < 0 ? filled.length : below, 0, { ...placed, hasEOL: true });
    }
  }
  return filled;
}

const isText = ({ str }: PagePiece) => str.trim() !== "";
/** The height at which a text's capital letters end. */
const topOf = (piece: PagePiece) => baseOf(piece) + 0.7 * (piece.transform[0] ?? 0);
const leftOf = ({ transform }: PagePiece) => transform[4] ?? 0;
const baseOf = ({ transform }: PagePiece) => transform[5] ?? 0;

function textOf({ subtype, fieldType, checkBox, radioButton, fieldValue, ...field }: FormField): string {
  if (checkBox) return typeof fieldValue === "string" && fieldValue !== "Off" ? "☑" : "☐";
  if (radioButton) return field.buttonValue ? (fieldValue === field.buttonValue ? "☑" : "☐") : "";
  const hasWords = fieldType === "Tx" || fieldType === "Ch";
  const held = subtype === "FreeText" ? field.contentsObj?.str : hasWords && fieldValue;
  const values = [held].flat().filter((value) => typeof value === "string");
  const shown = values.map(
    (value) => field.options?.find(({ exportValue }) => exportValue === value)?.displayValue ?? value,
  );
  return shown.join(", ").replace(/\s+/g, " ").trim();
}
