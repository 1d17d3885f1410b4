/*
 * Draws search results as a summary line and a list of rows with one fixed height. The flat rows
 * come from searchRows, which leaves out the matches of files in `closed`. That set belongs to the
 * parent, so a click on a file row only calls onToggle, and the row folds once the parent passes a
 * new set. A click on a match row calls onOpen with the path, the line and the first matched
 * range.
 */
import { classNames } from "../../../kit/class-names.js";
import { RowsInSight } from "../../../kit/rows-in-sight.js";
import type { Columns } from "../../editor/editor-controller.js";
import {
  matchPieces,
  type SearchResult,
  type SearchRow,
  searchRowKey,
  searchRows,
  searchSummary,
} from "./search-rows.js";

interface SearchResultsProps {
  result: SearchResult;
  /** Files whose matches are collapsed. */
  closed: ReadonlySet<string>;
  onToggle: (path: string) => void;
  onOpen: (path: string, line: number, columns?: Columns) => void;
}

export function SearchResults({ result, closed, onToggle, onOpen }: SearchResultsProps) {
  return (
    <>
      <p role="status" className="shrink-0 px-3 py-1 text-label text-muted">
        {searchSummary(result)}
      </p>
      <RowsInSight
        role="group"
        aria-label="Results"
        rows={searchRows(result, closed)}
        keyOf={searchRowKey}
        heightRem={1.5}
        draw={(row, isHeld) => <ResultLine row={row} isHeld={isHeld} onToggle={onToggle} onOpen={onOpen} />}
      />
    </>
  );
}

interface ResultLineProps {
  row: SearchRow;
  isHeld: boolean;
  onToggle: (path: string) => void;
  onOpen: (path: string, line: number, columns?: Columns) => void;
}

function ResultLine({ row, isHeld, onToggle, onOpen }: ResultLineProps) {
  // Shared by both kinds of row. A row that isn't held gets -1, which takes it out of the Tab
  // order but still lets a click or a script focus it.
  const button = {
    type: "button",
    "data-row": "",
    tabIndex: isHeld ? 0 : -1,
  } as const;
  const classes = "focus-inset flex h-full w-full items-center gap-2 px-3 text-left hover:bg-surface-2";
  if (row.kind === "file") {
    const { path, matches } = row.file;
    return (
      <button
        {...button}
        title={path}
        aria-expanded={row.isOpen}
        onClick={() => onToggle(path)}
        className={classNames(classes, "font-medium")}
      >
        <span aria-hidden="true" className="text-muted">
          {row.isOpen ? "▾" : "▸"}
        </span>
        <span className="min-w-0 flex-1 truncate">{path}</span>
        <span className="digits text-label text-muted">{matches.length}</span>
      </button>
    );
  }
  // If a match has no ranges, ranges[0] is undefined and onOpen gets just the path and the line.
  const { line, text, ranges } = row.match;
  return (
    <button
      {...button}
      title={text.trim()}
      onClick={() => onOpen(row.path, line, ranges[0])}
      className={classNames(classes, "font-mono text-label")}
    >
      <span className="digits w-8 shrink-0 text-right text-faint">{line}</span>
      <span className="min-w-0 flex-1 truncate whitespace-pre">
        <MatchHighlight text={text} ranges={ranges} />
      </span>
    </button>
  );
}

interface MatchHighlightProps {
  text: string;
  ranges: readonly Columns[];
}

function MatchHighlight({ text, ranges }: MatchHighlightProps) {
  // Plain pieces are returned as bare strings, which need no key. For "  let total = 1" with the
  // range [6, 11], this draws "let ", then "total" in a mark, then " = 1".
  return matchPieces(text, ranges).map((piece, index) =>
    piece.isMatch ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of a line never move.
      <mark key={index} className="rounded-[2px] bg-warn/30 text-ink">
        {piece.text}
      </mark>
    ) : (
      piece.text
    ),
  );
}
