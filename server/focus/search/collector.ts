import { comparePaths } from "../../../common/focus/compare-paths.js";
import { MATCH_TEXT_MAX, type SearchMatch, type SearchResult } from "./types.js";

/** Collects the matches of the search engines in a common format. */
export class SearchCollector {
  /** Whether a match was left out because the limit was reached. */
  full = false;
  private count = 0;
  private readonly byPath = new Map<string, SearchMatch[]>();

  constructor(private readonly max: number) {}

  add(path: string, match: SearchMatch): void {
    if (this.count >= this.max) {
      this.full = true;
      return;
    }
    this.count += 1;
    const matches = this.byPath.get(path) ?? [];
    if (matches.length === 0) this.byPath.set(path, matches);
    matches.push(match);
  }

  /** How many more matches to look for. One more than fits, so that we know whether there are more. */
  get wanted(): number {
    return this.max - this.count + 1;
  }

  get files(): SearchResult["files"] {
    return [...this.byPath]
      .map(([path, matches]) => ({ path, matches: matches.sort((a, b) => a.line - b.line) }))
      .sort((a, b) => comparePaths(a.path, b.path) || (a.path < b.path ? -1 : 1));
  }
}

/** Returns a line with all its matches marked. */
export function markedLine(line: number, whole: string, regex: RegExp): SearchMatch {
  const text = whole.slice(0, MATCH_TEXT_MAX);
  const ranges = [...text.matchAll(regex)]
    .filter(([found]) => found !== "")
    .map((found): [number, number] => [found.index, found.index + found[0].length]);
  return { line, text, ranges };
}
