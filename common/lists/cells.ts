import { withoutEnd } from "../without-end.js";

const LONGEST_KEYWORD = 120;
const NUMBER = /^[+-]?\p{Sc}?[\d,. ]+%?$/u;
const DATE = /^\d{4}-\d{2}-\d{2}/;
const WEB_ADDRESS = /^https?:\/\//i;

export function looksLikeNumber(cell: string): boolean {
  return NUMBER.test(cell.trim());
}

export const hasLetter = (text: string) => /\p{L}/u.test(text);

export function isKeywordLike(cell: string): boolean {
  const text = cell.trim();
  if (text === "" || text.length > LONGEST_KEYWORD) return false;
  return !WEB_ADDRESS.test(text) && !NUMBER.test(text) && !DATE.test(text) && hasLetter(text);
}

/**
 * Returns a keyword in lower case, without the quotes and brackets that tell Google Ads how closely a search must match
 * it.
 */
export function normaliseKeyword(cell: string): string {
  return withoutEnd(cell.trim().replace(/^["'[+]+/, ""), "\"']")
    .replace(/\s+/g, " ")
    .trim()
    .toLowerCase();
}

/** Returns the first candidate that is one of the file's headers, spelled as in the file. Null if there is none. */
export function findColumn(headers: readonly string[], candidates: readonly string[]): string | null {
  const names = headers.map((header) => header.trim().toLowerCase());
  const found = candidates.find((candidate) => names.includes(candidate));
  return found === undefined ? null : (headers[names.indexOf(found)] ?? null);
}

export function parseNumberCell(cell: string | undefined): number | null {
  const text = (cell ?? "").replace(/[\p{Sc},\s]/gu, "");
  if (text === "" || text === "-") return null;
  const number = Number(text);
  return Number.isFinite(number) ? number : null;
}

export function isTrueCell(cell: string | undefined): boolean {
  return ["true", "yes", "1"].includes((cell ?? "").trim().toLowerCase());
}

/** Whether a cell has a web address, or a path on the site. */
export function isUrlLike(cell: string): boolean {
  const text = cell.trim();
  if (/\s/.test(text)) return false;
  return /^https?:\/\/[^/?#]*\./i.test(text) || (text.startsWith("/") && text.length > 1);
}
