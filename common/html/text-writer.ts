import { markdownText } from "./markdown-text.js";

/**
 * White space that a page shows as a single space. The no-break space isn't part of it, because a paragraph that
 * contains only that is a blank line.
 */
const GAPS = /[ \t\n\r\f]+/g;

/**
 * If a table would have more empty positions than this, its spans are ignored, or it isn't drawn. A page can claim that
 * a few cells span millions of positions, or have one row that is a thousand times as wide as the others.
 */
const MOST_EMPTY_CELLS = 100_000;

interface Row {
  cells: number;
  /** Separates the next words from the cells before them, such as " | ". */
  separator: string;
  hasWords: boolean;
}

/** How many columns and rows a cell spans. */
export interface Span {
  columns: number;
  rows: number;
}

interface Cell extends Span {
  start: number;
}

interface Table {
  /** The row that contains this table. Null if there is none. */
  outer: Row | null;
  length: number;
  /** The cells of each row, with the position where each one's text starts. */
  rows: Cell[][];
  hasHeader: boolean;
  holdsTable: boolean;
}

const newRow = (): Row => ({ cells: 0, separator: "", hasWords: false });

/**
 * Arranges words in lines. What separates two words is only written together with the second one, because a second one
 * may never come.
 */
export class TextWriter {
  /** Signs that are written directly before the next words, such as "[". */
  opening = "";
  /** Turns the next line into a list entry or a heading, such as "- " or "## ". Written before `opening`. */
  private marker = "";
  private readonly parts: string[] = [];
  private breaks = 0;
  private hasGap = false;
  /** Whether the current entry or cell is still empty. Its first paragraph then starts no new line. */
  private isFresh = false;
  /** The current row. Null outside tables. */
  private row: Row | null = null;
  private readonly tables: Table[] = [];

  /** If `markdown` is true, tables are drawn in Markdown, unless they only serve the layout. */
  constructor(private readonly markdown = false) {}

  get length(): number {
    return this.parts.length;
  }

  since(length: number): string {
    return this.parts.slice(length).join("");
  }

  /** Adds text directly after the last words. */
  append(text: string): void {
    this.parts.push(text);
  }

  write(text: string): void {
    const words = text.replace(GAPS, " ");
    // In a table, a no-break space counts as empty, because many e-mails use tables for their layout and fill empty
    // cells with one.
    const isEmpty = this.row ? words.trim() === "" : words === " " || words === "";
    if (isEmpty) {
      this.hasGap ||= words !== "";
      return;
    }
    const beginsLine = this.breaks > 0 && words.trim() !== "";
    const isStart = beginsLine || this.isFresh || this.length === 0;
    this.begin(words.startsWith(" "));
    const said = beginsLine ? words.trimStart().replace(/ $/, "") : words.replace(/^ | $/g, "");
    this.parts.push(this.markdown ? markdownText(said, isStart) : said);
    this.hasGap = words.endsWith(" ");
  }

  /** Writes text with its own line breaks and spaces. */
  writeVerbatim(text: string): void {
    let start = 0;
    let end = text.length;
    while (text[start] === "\n") start += 1;
    while (end > start && text[end - 1] === "\n") end -= 1;
    this.breaks = Math.max(this.breaks, start);
    if (end === start) return;
    this.begin(false);
    const said = text.slice(start, end);
    const inMarkdown = () => said.split("\n").map((line) => markdownText(line, true));
    this.parts.push(this.markdown ? inMarkdown().join("\n") : said);
    this.breaks = text.length - end;
  }

  private begin(withGap: boolean): void {
    const { breaks, marker, opening, row } = this;
    const separator = row?.separator ?? "";
    if (breaks > 0) this.parts.push("\n".repeat(Math.min(breaks, 2)), separator.trimStart());
    else this.parts.push(separator || (this.hasGap || withGap ? " " : ""));
    this.parts.push(marker, opening);
    this.breaks = 0;
    this.marker = "";
    this.opening = "";
    this.hasGap = false;
    this.isFresh = false;
    if (row) Object.assign(row, { separator: "", hasWords: true });
  }

  endLine(): void {
    if (!this.isFresh) this.breaks += 1;
  }

  /** Starts a new line before the next words. Two breaks leave a blank line. */
  separate(breaks: number): void {
    if (!this.isFresh) this.breaks = Math.max(this.breaks, breaks);
  }

  /** Starts a list entry. An empty marker only ends the last entry. */
  beginEntry(marker: string): void {
    this.separate(1);
    this.marker = marker;
    this.isFresh = marker !== "";
  }

  /** Starts a heading. Level 0 ends it. */
  beginHeading(level: number): void {
    const entry = this.isFresh ? this.marker : "";
    this.marker = level > 0 ? `${entry}${"#".repeat(level)} ` : "";
  }

  passTable(isLeaving: boolean): void {
    if (!isLeaving) {
      for (const around of this.tables.slice(-1)) around.holdsTable = true;
      this.tables.push({
        outer: this.row,
        length: this.length,
        rows: [],
        hasHeader: false,
        holdsTable: false,
      });
      this.row = newRow();
      return;
    }
    const table = this.tables.pop();
    const { outer: row = null, length = 0 } = table ?? {};
    if (this.markdown && table && !table.holdsTable) this.drawTable(table);
    if (row && this.length > length) Object.assign(row, { separator: "", hasWords: true });
    this.row = row;
    this.isFresh = false;
  }

  beginRow(): void {
    // Leave no blank line after the paragraphs of the last row.
    this.breaks = this.row?.hasWords ? 1 : Math.max(this.breaks, 1);
    this.tables.at(-1)?.rows.push([]);
    this.row = newRow();
    this.marker = "";
    this.isFresh = false;
  }

  beginCell(isHeader: boolean, span: Span): void {
    this.row ??= newRow();
    const table = this.tables.at(-1);
    if (this.markdown && table) {
      if (table.rows.length === 0) table.rows.push([]);
      table.rows.at(-1)?.push({ start: this.length, ...span });
      table.hasHeader ||= isHeader && table.rows.length === 1;
      this.breaks = 2;
    } else {
      if (this.row.cells > 0) this.row.separator += " | ";
      if (this.row.hasWords) this.breaks = 0;
    }
    this.row.cells += 1;
    this.marker = "";
    this.isFresh = true;
  }

  private drawTable({ rows, hasHeader }: Table): void {
    const starts = rows.flat().map(({ start }) => start);
    const from = starts[0] ?? this.length;
    let next = 0;
    const textOf = ({ start }: Cell) =>
      this.parts.slice(start, starts[++next]).join("").replaceAll("\u00a0", " ").trim();
    const written = inColumns(rows, textOf);
    const width = written.reduce((widest, row) => Math.max(widest, row.length), 0);
    if (width * written.length > starts.length + MOST_EMPTY_CELLS) return;
    const used = Array.from({ length: width }, (_, at) => at).filter((at) => written.some((row) => row[at]));
    const cells = written.map((row) => used.map((at) => row[at] ?? "")).filter((row) => row.some(Boolean));
    const isLayout =
      cells.flat().some((cell) => /^#+ /m.test(cell)) ||
      (cells.length === 1 && !hasHeader && cells.flat().some((cell) => cell.includes("\n")));
    if (used.length < 2 || isLayout) return;
    const lineOf = (row: readonly string[]) => `| ${row.join(" | ")} |`;
    const [header = [], ...others] = cells.map((row) => row.map(onOneLine));
    const lines = hasHeader ? [header, ...others] : [used.map(() => ""), header, ...others];
    lines.splice(
      1,
      0,
      used.map(() => "---"),
    );
    this.parts.length = from;
    this.parts.push("\n\n", lines.map(lineOf).join("\n"));
    this.breaks = 0;
    this.hasGap = false;
  }

  text(): string {
    const lines = this.parts.join("").replaceAll("\u00a0", " ").split("\n");
    return lines
      .map((line) => line.trimEnd())
      .join("\n")
      .replace(/\n{3,}/g, "\n\n")
      .trim();
  }
}

/** Arranges the texts of cells in columns. Positions that another cell spans are empty. */
function inColumns(rows: readonly (readonly Cell[])[], textOf: (cell: Cell) => string): string[][] {
  // Leave out empty rows, because each row's closing tag adds one.
  const filled = rows.filter((row) => row.length > 0);
  const grid = filled.map((): string[] => []);
  const covered = filled.flat().reduce((sum, { columns, rows: lines }) => sum + columns * lines - 1, 0);
  const areSpansUsed = covered <= MOST_EMPTY_CELLS;
  for (const [at, row] of filled.entries()) {
    let column = 0;
    for (const cell of row) {
      while (grid[at]?.[column] !== undefined) column += 1;
      for (const line of areSpansUsed ? grid.slice(at, at + cell.rows) : []) {
        for (let over = 0; over < cell.columns; over += 1) line[column + over] ??= "";
      }
      const line = grid[at];
      if (line) line[column] = textOf(cell);
    }
  }
  return grid;
}

/** Puts the lines or list entries of a cell on one line, because a row of a Markdown table has only one. */
function onOneLine(cell: string): string {
  const lines = cell.split("\n").flatMap((line) => line.trim() || []);
  const isList = lines.length > 1 && lines.every((line) => line.startsWith("- "));
  const text = isList ? lines.map((line) => line.slice(2)).join(", ") : lines.join(" ");
  return text.replaceAll("|", "\\|");
}
