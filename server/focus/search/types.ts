export interface SearchOptions {
  query: string;
  /** Whether the query is a regular expression. Otherwise it is literal text. */
  regex: boolean;
  caseSensitive: boolean;
  wholeWord: boolean;
  /** Globs, separated by commas. */
  include?: string;
  exclude?: string;
}

export type SearchEngine = "rg" | "git-grep" | "walk";

export interface SearchMatch {
  line: number;
  /** The line without its line ending. Long lines are cut off. */
  text: string;
  /** The parts to mark, as character positions. The end is exclusive. */
  ranges: [number, number][];
}

export interface SearchResult {
  files: { path: string; matches: SearchMatch[] }[];
  /** Whether there may be more matches than these. */
  truncated: boolean;
  engine: SearchEngine;
}

export interface SearchJob {
  realRoot: string;
  options: SearchOptions;
  /** Whether a git repository determines which files to search. */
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
