/*
 * Turns the text of a keyword file into the keywords to use, with a sentence about what was read.
 * It first tries the text as an export with figures, whose rows are sorted into buckets and
 * filtered, and falls back to a plain list.
 */
import {
  type BucketedKeyword,
  bucketKeywords,
  type KeywordBucketSummary,
  summariseKeywordBuckets,
} from "../../../common/lists/keyword-buckets.js";
import { parseKeywordExport, parseKeywordList } from "../../../common/lists/keywords.js";

export interface KeywordImport {
  keywords: string[];
  /** The figures that the export has for each keyword. Null for a plain list. */
  rows: BucketedKeyword[] | null;
  /** Tells the user what was found in the file. */
  report: string;
  summary: string;
}

/**
 * Returns the keywords worth a bid if the export has figures, otherwise all keywords. Null if the file has no keywords.
 */
export function importKeywords(file: string, text: string): KeywordImport | null {
  const { rows, columns, skipped, duplicates } = parseKeywordExport(text);
  // One of the three columns is enough. Without any, there is nothing to judge the keywords by, so
  // the text is parsed again as a list.
  if (rows.length > 0 && (columns.volume !== null || columns.cpc !== null || columns.intent)) {
    const bucketed = bucketKeywords(rows);
    // `keywords` has just the rows worth a bid, while `rows` and the count in the report cover all
    // of them.
    return {
      keywords: worthBidding(bucketed).map(({ keyword }) => keyword),
      rows: bucketed,
      report: reportOf(file, { found: rows.length, column: null, how: "enriched", skipped, duplicates }),
      summary: summaryOf(summariseKeywordBuckets(bucketed)),
    };
  }
  const list = parseKeywordList(text);
  const { keywords } = list;
  if (keywords.length === 0) return null;
  return { keywords, rows: null, report: reportOf(file, { ...list, found: keywords.length }), summary: "" };
}

/**
 * `requestOf` in the setup state applies this filter to the rows it sends, so the form and the
 * request agree on what is worth a bid.
 */
export function worthBidding<Row extends { bucket: string }>(rows: readonly Row[]): Row[] {
  return rows.filter(({ bucket }) => bucket === "bid" || bucket === "organic-gap");
}

interface Found {
  found: number;
  column: string | null;
  how: string;
  skipped: number;
  duplicates: number;
}

function reportOf(file: string, { found, column, how, skipped, duplicates }: Found): string {
  const named = column ? ` ("${column}")` : "";
  // Another value of `how`, such as "enriched", adds nothing. With 120 found and 3 duplicates, the
  // report is then "120 keywords from a.csv, 3 repeats merged."
  const origin: Record<string, string> = {
    header: ` (column "${column}")`,
    "first-column": `, read from the first column${named} — check it is the right one`,
  };
  const merged = duplicates > 0 ? `, ${duplicates} repeats merged` : "";
  const unusable = skipped > 0 ? `, ${skipped} rows had nothing usable` : "";
  return `${found} keywords from ${file}${origin[how] ?? ""}${merged}${unusable}.`;
}

function summaryOf({ counts, biddableVolume, medianCpc }: KeywordBucketSummary): string {
  // Without a median price, the price is left out rather than shown as $0.00.
  const price = medianCpc === null ? "" : `, median $${medianCpc.toFixed(2)} a click`;
  return [
    `${counts.bid + counts["organic-gap"]} worth bidding (${biddableVolume.toLocaleString()} searches/mo${price})`,
    `${counts.brand} brand`,
    `${counts.informational} informational`,
    `${counts["ranks-already"]} already top-3 organically`,
    `${counts["no-data"]} without numbers`,
  ].join(" · ");
}
