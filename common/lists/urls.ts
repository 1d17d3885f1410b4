/*
 * Picks web addresses and site paths out of plain lines or a table, and counts what it leaves out.
 * Both forms end in the same step, which filters the values and then removes duplicates.
 */
import { parseCsv } from "../csv.js";
import { isUrlLike } from "./cells.js";

export interface UrlList {
  urls: string[];
  column: string | null;
  skipped: number;
  duplicates: number;
}

/** The addresses in a list, or in the table's column that has the most of them. */
export function parseUrlList(text: string): UrlList {
  const { headers, rows } = parseCsv(text);
  // An address among the headers means that the file has no header, and a single line has no rows
  // below it. Both are read line by line, so a comma stays part of its address.
  if (rows.length === 0 || headers.some(isUrlLike)) {
    const lines = text.replace(/^\uFEFF/, "").split(/\r\n|\r|\n/);
    return collect(
      lines.map((line) => line.trim()).filter((line) => line !== ""),
      null,
    );
  }
  const counts = headers.map((header) => rows.filter((row) => isUrlLike(row[header] ?? "")).length);
  const most = Math.max(...counts);
  // On a tie the leftmost column wins. Without headers `most` is -Infinity, so no column is
  // chosen.
  const column = most > 0 ? headers[counts.indexOf(most)] : undefined;
  if (column === undefined) return { urls: [], column: null, skipped: rows.length, duplicates: 0 };
  return collect(
    rows.map((row) => row[column] ?? ""),
    column,
  );
}

function collect(values: readonly string[], column: string | null): UrlList {
  const found = values.filter(isUrlLike);
  const { urls, duplicates } = dedupeUrls(found);
  return { urls, column, skipped: values.length - found.length, duplicates };
}

/**
 * Compares the exact text, so `/a` and `/a/` stay two addresses.
 */
export function dedupeUrls(urls: readonly string[]): { urls: string[]; duplicates: number } {
  const unique = [...new Set(urls)];
  return { urls: unique, duplicates: urls.length - unique.length };
}
