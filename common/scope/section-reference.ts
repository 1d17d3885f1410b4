import { withoutEnd } from "../without-end.js";

const PAGE_REFERENCE = /\b(?:pp|p|page)\.?\s*\d+/gi;
const NUMBER = /\d+(?:\.\d+)*/;
const SIGNS_BEFORE = /^[ \t,.:;–-]+/;
const SIGNS_BEHIND = " \t,.:;–-";
const MIN_PHRASE_CHARACTERS = 4;
/**
 * What may come before a section's number. `ANY_WORD` is for other words and languages, such as "Clause 3" or "第3条".
 */
const SECTION = "§[ \\t]?|section ";
const ANY_WORD = "[\\p{L}\\p{M}]{1,12}\\.?[ \\t]?";

export interface TextRange {
  start: number;
  end: number;
}

/** Finds the section that a reference such as "§2.1 Data Migration, p. 7" names. Null if there is none. */
export function findSectionReference(text: string, reference: string): TextRange | null {
  const wanted = reference.replace(PAGE_REFERENCE, "");
  const number = NUMBER.exec(wanted)?.[0];
  const heading =
    number === undefined ? null : (findHeading(text, number, SECTION) ?? findHeading(text, number, ANY_WORD));
  return heading ?? findWords(text, wanted, number);
}

/** Finds a line that starts with the section's number, or a table row with a cell that does. Null if there is none. */
function findHeading(text: string, number: string, word: string): TextRange | null {
  // Also accept wide digits, which Japanese contracts use.
  const digits = number
    .replaceAll(".", "\\.")
    .replace(/\d/g, (digit) => `[${digit}${String.fromCharCode(0xff10 + Number(digit))}]`);
  const heading = new RegExp(
    `((?:^[ \\t#>*_|\\-]*|\\| )(?:${word})?)${digits}(?!\\.\\d)(?=[.):–\\s\\p{L}\\-]|$).*`,
    "imu",
  );
  const match = heading.exec(text);
  if (!match) return null;
  return { start: match.index + (match[1]?.length ?? 0), end: match.index + match[0].length };
}

function findWords(text: string, reference: string, number: string | undefined): TextRange | null {
  const rest = (number === undefined ? reference : reference.replace(number, ""))
    .replace("§", "")
    .replace(/^\s*section\b/i, "")
    .trim()
    .replace(SIGNS_BEFORE, "");
  const words = withoutEnd(rest, SIGNS_BEHIND);
  if (words.length < MIN_PHRASE_CHARACTERS) return null;
  // Accept more than a space between two words, because they may be in different columns of a table.
  const pattern = words.replace(/[$()*+.?[\\\]^{|}]/g, "\\$&").replace(/[ \t]+/g, "[ \\t|]+");
  const match = new RegExp(pattern, "i").exec(text);
  return match && { start: match.index, end: match.index + match[0].length };
}
