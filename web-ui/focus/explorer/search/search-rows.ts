/*
 * Turns a search response into what the results list shows: flat rows with their keys, a summary,
 * and lines cut into matched and plain pieces. The functions share no state, and the rows refer to
 * the response's own objects.
 */
import { counted } from "../../../kit/counted.js";
import type { RpcOutputs } from "../../../kit/rpc.js";

export type SearchResult = RpcOutputs["focus"]["files"]["search"];
type FoundFile = SearchResult["files"][number];

export type SearchRow =
  | { kind: "file"; file: FoundFile; isOpen: boolean }
  | { kind: "match"; path: string; match: FoundFile["matches"][number] };

export function searchRowKey(row: SearchRow): string {
  // A path can't contain the NUL character, so a match's key never equals a file's. This relies on
  // a file having at most one match entry for each line.
  return row.kind === "file" ? row.file.path : `${row.path}\0${row.match.line}`;
}

export function searchRows({ files }: SearchResult, closed: ReadonlySet<string>): SearchRow[] {
  return files.flatMap((file): SearchRow[] => {
    const isOpen = !closed.has(file.path);
    const matches = isOpen ? file.matches : [];
    return [
      { kind: "file", file, isOpen },
      ...matches.map((match) => ({ kind: "match" as const, path: file.path, match })),
    ];
  });
}

export function searchSummary({ files, truncated }: SearchResult): string {
  const count = files.reduce((sum, { matches }) => sum + matches.length, 0);
  if (count === 0) return "No results.";
  const more = truncated ? " (stopped early; narrow the search)" : "";
  return `${counted(count, "result")} in ${counted(files.length, "file")}${more}`;
}

export interface TextPiece {
  text: string;
  isMatch: boolean;
}

/** How many characters to show before the first match. The explorer has room for about 20. */
const LEAD_LETTERS = 8;

/**
 * Splits a line into its matches and the text around them. Leaves out the indentation, and most of the text before the
 * first match.
 */
export function matchPieces(text: string, ranges: readonly (readonly [number, number])[]): TextPiece[] {
  const pieces: TextPiece[] = [];
  let at = text.length - text.trimStart().length;
  const lead = (ranges[0]?.[0] ?? 0) - LEAD_LETTERS;
  // Cuts only if at least two characters go, as the ellipsis takes the room of one. Without
  // indentation, a first match at 30 gives a lead of 22 and cuts there; one at 9 gives 1 and cuts
  // nothing.
  if (lead > at + 1) {
    pieces.push({ text: "…", isMatch: false });
    at = lead;
  }
  const add = (end: number, isMatch: boolean) => {
    if (end > at) pieces.push({ text: text.slice(at, end), isMatch });
    at = Math.max(at, end);
  };
  for (const [start, end] of ranges) {
    // Skips a range that is already covered. One that overlaps continues from `at`: [2, 6] and [4,
    // 9] give matches 2–6 and 6–9.
    if (end <= at) continue;
    add(start, false);
    add(end, true);
  }
  add(text.length, false);
  return pieces;
}
