export interface SearchOptions {
  query: string;
  /** The query is a regular expression and no literal text. */
  regex: boolean;
  caseSensitive: boolean;
  wholeWord: boolean;
  /** Globs, parted by commas. */
  include?: string;
  exclude?: string;
}

export type SearchEngine = "rg" | "git-grep" | "walk";

export interface SearchMatch {
  line: number;
  /** The line without its end, cut where it is very long. */
  text: string;
  /** What to mark in it, as [start, end) in characters. */
  ranges: [number, number][];
}

export interface SearchResult {
  files: { path: string; matches: SearchMatch[] }[];
  /** There is more than this. */
  truncated: boolean;
  engine: SearchEngine;
}

/** What an engine is asked. */
export interface SearchJob {
  realRoot: string;
  options: SearchOptions;
  /** Its repository says which files count. */
  isGit: boolean;
  include: readonly string[];
  exclude: readonly string[];
  signal?: AbortSignal;
}

export const SEARCH_MAX_MATCHES = 2_000;
export const SEARCH_TIME_LIMIT_MS = 10_000;
export const SEARCH_OUTPUT_CAP_BYTES = 33_554_432;
export const MATCH_TEXT_MAX = 500;
export const WALK_FILE_MAX_BYTES = 2_097_152;
