/**
 * Guesses which tool wrote a CSV file from the columns of its header row. The cells are trimmed,
 * lowercased and put into a set, so their order and case don't matter. The checks then run from
 * top to bottom and the first match decides, even if later ones would match too.
 */
export type ExportKind =
  | "gsc-queries"
  | "gsc-pages"
  | "gsc-dates"
  | "ahrefs-backlinks"
  | "ahrefs-keywords"
  | "keyword-mapping"
  | "unknown";

const METRICS = ["volume", "kd", "current position", "traffic", "cpc"];
const PAGES = ["current url", "url", "target url", "page", "landing page"];
const LINK_METRICS = ["domain rating", "dr", "referring domains"];
const SHOWN_HEADERS = 6;

/** Recognizes known exports by their columns. */
export function classifyHeaders(cells: readonly string[]): { kind: ExportKind; reason: string } {
  const headers = new Set(cells.map((cell) => cell.trim().toLowerCase()).filter((cell) => cell !== ""));
  const hasAny = (names: readonly string[]) => names.some((name) => headers.has(name));
  if (headers.size === 0) return { kind: "unknown", reason: "The file has no header row." };
  if (headers.has("top queries")) return { kind: "gsc-queries", reason: "Search Console queries export." };
  if (headers.has("top pages")) return { kind: "gsc-pages", reason: "Search Console pages export." };
  if (headers.has("date") && headers.has("clicks"))
    return { kind: "gsc-dates", reason: "Search Console dates export." };
  // A "target url" column needs a link metric beside it, because a keyword mapping can have that
  // column too.
  if (headers.has("referring page url") || (headers.has("target url") && hasAny(LINK_METRICS)))
    return { kind: "ahrefs-backlinks", reason: "Ahrefs backlinks export." };
  // Runs before the mapping check, so "keyword", "url" and "volume" together count as an Ahrefs
  // export.
  if (headers.has("keyword") && hasAny(METRICS))
    return { kind: "ahrefs-keywords", reason: "Ahrefs organic keywords export." };
  if (headers.has("keyword") && hasAny(PAGES))
    return { kind: "keyword-mapping", reason: "A keyword-to-page mapping, with no metrics." };
  const shown = cells.slice(0, SHOWN_HEADERS).join(", ");
  return { kind: "unknown", reason: `No known export has these columns: ${shown}` };
}
