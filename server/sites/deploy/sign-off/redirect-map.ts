/**
 * Turns pasted lines into redirect rows and stops at the first line that breaks a rule, so a
 * caller gets either the complete list or one error. Errors are returned, not thrown, and count
 * lines as they stand in the text, blank ones included.
 */
export interface RedirectRow {
  from: string;
  to: string;
}

export type RedirectMap = { ok: true; redirects: RedirectRow[] } | { ok: false; error: string };

const ADDRESS = /^(?:\/|https?:\/\/[^\s/])/i;

/** Parses a list of old and new addresses that the user typed or pasted. */
export function parseRedirectMap(text: string): RedirectMap {
  const refusal = (error: string): RedirectMap => ({ ok: false, error });
  if (/^no url changes\.?$/i.test(text.trim())) return { ok: true, redirects: [] };
  const redirects: RedirectRow[] = [];
  const lineOf = new Map<string, number>();
  for (const [index, line] of text.split("\n").entries()) {
    const number = index + 1;
    const cells = line.trim().split(/[,\t]/).map(plainCell);
    const [from = "", to = ""] = cells;
    const isHeader = cells.length === 2 && from.toLowerCase() === "old" && to.toLowerCase() === "new";
    // A header counts only before the first row. Later, `old,new` is read as a redirect and fails
    // the address test.
    if (line.trim() === "" || (isHeader && redirects.length === 0)) continue;
    if (cells.length !== 2) return refusal(`Line ${number}: expected two values, old and new.`);
    const wrong = [from, to].find((cell) => !ADDRESS.test(cell));
    if (wrong !== undefined) return refusal(`Line ${number}: "${wrong}" is not a path or an http(s) URL.`);
    if (from === to) return refusal(`Line ${number}: old and new are the same.`);
    const earlier = lineOf.get(from);
    if (earlier !== undefined)
      return refusal(`Line ${number}: ${from} is already redirected on line ${earlier}.`);
    lineOf.set(from, number);
    redirects.push({ from, to });
  }
  if (redirects.length === 0) return refusal("Enter the redirect map, or No URL changes.");
  return { ok: true, redirects };
}

/**
 * Trims again inside the quotes, so `" /a "` gives `/a`.
 */
function plainCell(cell: string): string {
  const text = cell.trim();
  return (/^"(.*)"$/s.exec(text)?.[1] ?? text).trim();
}
