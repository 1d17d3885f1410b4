/*
 * Turns pasted or exported text into keywords, either as a bare list or as rows with figures and
 * intents. Both parsers first cut off title lines above the header, then split the text and
 * normalise each keyword, so that `Desk  Frame` and `desk frame` count as duplicates. The first
 * occurrence wins and sets the order. The list parser also copes with files that have no header,
 * while the export parser returns no rows without a keyword column.
 */
import { detectDelimiter, parseCsv } from "../csv.js";
import {
  findColumn,
  hasLetter,
  isKeywordLike,
  isTrueCell,
  looksLikeNumber,
  normaliseKeyword,
  parseNumberCell,
} from "./cells.js";

export interface KeywordList {
  /** Normalised and without duplicates, in the order of the file. */
  keywords: string[];
  /**
   * Null for plain lines, even below a header, and for a table whose first line is already a row.
   */
  column: string | null;
  how: "plain-lines" | "header" | "first-column";
  /**
   * Counts values that don't look like keywords. Blank ones are left out of the count.
   */
  skipped: number;
  duplicates: number;
}

/**
 * The flags are independent, so several can be true. A flag is also false if the file has no
 * column for it.
 */
export interface KeywordIntent {
  branded: boolean;
  local: boolean;
  navigational: boolean;
  informational: boolean;
  commercial: boolean;
  transactional: boolean;
}

export interface KeywordRow {
  keyword: string;
  volume: number | null;
  cpc: number | null;
  difficulty: number | null;
  organicPosition: number | null;
  landingPage: string | null;
  intent: KeywordIntent;
}

export interface KeywordExport {
  rows: KeywordRow[];
  /** The file's headers for the columns that were found. */
  columns: { keyword: string | null; volume: string | null; cpc: string | null; intent: boolean };
  skipped: number;
  duplicates: number;
}

export const KEYWORD_HEADER_NAMES = [
  "keyword",
  "keywords",
  "query",
  "queries",
  "top queries",
  "search term",
  "search terms",
  "term",
  "phrase",
];

/**
 * The names are in lower case because headers are lowered before the comparison. Their order is a
 * preference: if a file has both `Volume` and `Impressions`, `Volume` is read.
 */
export const KEYWORD_EXPORT_COLUMNS = {
  volume: ["volume", "search volume", "avg. monthly searches", "avg monthly searches", "impressions"],
  cpc: ["cpc", "top of page bid (low range)", "cost per click", "suggested bid"],
  difficulty: ["kd", "difficulty", "keyword difficulty"],
  organicPosition: ["current position", "position", "avg. position", "rank"],
  landingPage: ["current url", "url", "landing page", "top pages"],
};

export const INTENT_COLUMNS = [
  "branded",
  "local",
  "navigational",
  "informational",
  "commercial",
  "transactional",
] as const;

/** The header is searched in this many lines, because some exports start with a title. */
const MOST_TITLE_LINES = 10;

const isKeywordHeader = (cell: string) => KEYWORD_HEADER_NAMES.includes(cell.trim().toLowerCase());

/**
 * Returns the text from the first line that has a keyword header. Each line gets its own
 * delimiter, because a title such as `January 1, 2025` can have commas above a table with tabs.
 * Without a match the whole text is returned, since it can still be a list without a header.
 */
function fromHeader(text: string): string {
  let start = 0;
  for (let line = 0; line < MOST_TITLE_LINES && start < text.length; line += 1) {
    const end = text.indexOf("\n", start);
    const content = text.slice(start, end === -1 ? undefined : end);
    const cells = content.replace(/^\uFEFF/, "").split(detectDelimiter(content));
    if (cells.some((cell) => isKeywordHeader(cell.trim().replace(/^"(.*)"$/, "$1"))))
      return text.slice(start);
    // Without this, `end + 1` would be 0 and the search would start again at the top.
    if (end === -1) break;
    start = end + 1;
  }
  return text;
}

export function parseKeywordList(file: string): KeywordList {
  const text = fromHeader(file);
  // One separator anywhere in the text is enough to have it parsed as a table.
  if (!/[,;\t]/.test(text)) {
    const lines = text.replace(/^\uFEFF/, "").split(/\r?\n/);
    const [first = ""] = lines;
    return cleanKeywords(isKeywordHeader(first) ? lines.slice(1) : lines, null, "plain-lines");
  }
  const { headers, rows } = parseCsv(text);
  const [first] = headers;
  if (first === undefined) return cleanKeywords([], null, "plain-lines");
  // Takes the leftmost match in the file, while `findColumn` goes by the order of the candidate
  // names.
  const header = headers.find(isKeywordHeader);
  const cells = (column: string) => rows.map((row) => row[column] ?? "");
  if (header !== undefined) return cleanKeywords(cells(header), header, "header");
  // If any cell of the first line except its first one is a number, the line is a row and not a header.
  if (!headers.slice(1).some(looksLikeNumber)) return cleanKeywords(cells(first), first, "first-column");
  // The first keyword was read as a header, so it is put back in front: `widget,1200` above
  // `lamp,3` gives widget and lamp.
  return cleanKeywords([...(isKeywordLike(first) ? [first] : []), ...cells(first)], null, "first-column");
}

export function cleanKeywords(
  values: readonly string[],
  column: string | null,
  how: KeywordList["how"],
): KeywordList {
  const keywords = new Set<string>();
  let skipped = 0;
  let duplicates = 0;
  for (const value of values) {
    if (value.trim() === "") continue;
    // An empty text marks a value to skip. `[lamp]` passes the check and becomes `lamp`, while
    // `12.5%`, a date or a web address is counted as skipped.
    const keyword = isKeywordLike(value) ? normaliseKeyword(value) : "";
    if (keyword === "") skipped += 1;
    else if (keywords.has(keyword)) duplicates += 1;
    else keywords.add(keyword);
  }
  return { keywords: [...keywords], column, how, skipped, duplicates };
}

export function parseKeywordExport(file: string): KeywordExport {
  const { headers, rows } = parseCsv(fromHeader(file));
  const keywordColumn = findColumn(headers, KEYWORD_HEADER_NAMES);
  // The counts are 0 here even if the file has rows, so callers can recognise this case only by
  // the null keyword column.
  if (keywordColumn === null) {
    const columns = { keyword: null, volume: null, cpc: null, intent: false };
    return { rows: [], columns, skipped: 0, duplicates: 0 };
  }
  const column = (name: keyof typeof KEYWORD_EXPORT_COLUMNS) =>
    findColumn(headers, KEYWORD_EXPORT_COLUMNS[name]);
  const [volume, cpc, difficulty] = [column("volume"), column("cpc"), column("difficulty")];
  const [organicPosition, landingPage] = [column("organicPosition"), column("landingPage")];
  const intents = INTENT_COLUMNS.map((name) => [name, findColumn(headers, [name])] as const);

  // If a price or a position is written like "1,23", a volume of "1.900" means 1900.
  const hasDecimalComma = rows.some((row) =>
    [cpc, organicPosition].some((name) => name !== null && /\d,\d{1,2}\D*$/.test(row[name] ?? "")),
  );
  // Swaps both marks in one pass, because `parseNumberCell` drops commas and reads a point as the
  // decimal mark: `1.900` becomes `1,900` and then 1900, and `1,23` becomes 1.23. A single such
  // price or position switches all figures of the file.
  const figure = (cell: string | undefined) =>
    parseNumberCell(hasDecimalComma ? cell?.replace(/[.,]/g, (mark) => (mark === "," ? "." : ",")) : cell);

  const found = new Map<string, KeywordRow>();
  let skipped = 0;
  let duplicates = 0;
  for (const row of rows) {
    const cell = (name: string | null) => (name === null ? undefined : row[name]);
    const keyword = normaliseKeyword(cell(keywordColumn) ?? "");
    // Asks only for a letter, which is less strict than `isKeywordLike`. A row with an empty
    // keyword counts as skipped here, unlike a blank value in a list.
    if (!hasLetter(keyword)) skipped += 1;
    else if (found.has(keyword)) duplicates += 1;
    else {
      const is = Object.fromEntries(intents.map(([name, header]) => [name, isTrueCell(cell(header))]));
      found.set(keyword, {
        keyword,
        volume: figure(cell(volume)),
        cpc: figure(cell(cpc)),
        difficulty: figure(cell(difficulty)),
        organicPosition: figure(cell(organicPosition)),
        landingPage: cell(landingPage)?.trim() || null,
        intent: {
          branded: is.branded === true,
          local: is.local === true,
          navigational: is.navigational === true,
          informational: is.informational === true,
          commercial: is.commercial === true,
          transactional: is.transactional === true,
        },
      });
    }
  }
  // One intent column is enough. Without any, the false flags in the rows say nothing about the
  // keywords.
  const hasIntent = intents.some(([, header]) => header !== null);
  return {
    rows: [...found.values()],
    columns: { keyword: keywordColumn, volume, cpc, intent: hasIntent },
    skipped,
    duplicates,
  };
}
