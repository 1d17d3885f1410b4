import { isObject, type JsonObject, numberOf, textOf } from "../json.js";

/*
 * Reads the results that the search tools store in their items. Fields that are unreadable, or missing in older items,
 * get empty values.
 */

export interface BrokenDestination {
  address: string;
  /** The status that the address returned. */
  status: string;
  /** How many rules redirect to the address. */
  sources: string;
  exampleSources: string;
}

export interface DestinationCheckResult {
  summary: string;
  broken: BrokenDestination[];
  /** How many more broken destinations there are than `broken` lists. */
  truncated: number;
}

export function readDestinationCheck(value: unknown): DestinationCheckResult {
  const { summary, broken, truncated } = fieldsOf(value);
  return {
    summary: textOf(summary),
    broken: rowsOf(broken).map((row) => ({
      address: textOf(row.broken_destination),
      status: textOf(row.status),
      sources: textOf(row.num_sources),
      exampleSources: textOf(row.example_sources),
    })),
    truncated: countOf(truncated),
  };
}

export interface MapBuildResult {
  summary: string;
  note: string;
  imported: number;
  toReview: number;
  /** Only some of the rows that a person has to decide, because there can be thousands. */
  reviewRows: { source: string; candidate: string; reason: string }[];
  importCsv: string;
  filename: string;
}

export function readMapBuild(value: unknown): MapBuildResult {
  const { summary, note, imported, toReview, reviewRows, importCsv, filename } = fieldsOf(value);
  return {
    summary: textOf(summary),
    note: textOf(note),
    imported: countOf(imported),
    toReview: countOf(toReview),
    reviewRows: rowsOf(reviewRows).map((row) => ({
      source: textOf(row.source),
      candidate: textOf(row.candidate_destination),
      reason: textOf(row.reason),
    })),
    importCsv: textOf(importCsv),
    filename: textOf(filename),
  };
}

export interface PageClassification {
  summary: string;
  /** The classified pages, with the columns of the CSV file that the user can download. */
  rows: JsonObject[];
  /** The number of pages in each track. */
  tracks: [string, number][];
  unmeasured: number;
}

export function readPageClassification(value: unknown): PageClassification {
  const { summary, rows, tracks, unmeasured } = fieldsOf(value);
  return {
    summary: textOf(summary),
    rows: rowsOf(rows),
    tracks: Object.entries(fieldsOf(tracks)).map(([track, count]) => [track, countOf(count)]),
    unmeasured: countOf(unmeasured),
  };
}

const fieldsOf = (value: unknown): JsonObject => (isObject(value) ? value : {});
const rowsOf = (value: unknown): JsonObject[] => (Array.isArray(value) ? value.filter(isObject) : []);
const countOf = (value: unknown): number => numberOf(value) ?? 0;
