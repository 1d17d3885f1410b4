/** Without the no-break space: a paragraph that holds nothing else is an empty line. */
const GAPS = /[ \t\n\r\f]+/g;

interface Row {
  cells: number;
  /** Stands in front of the next words. */
  separator: string;
  hasWords: boolean;
}

const newRow = (): Row => ({ cells: 0, separator: "", hasWords: false });

/** Puts words on lines. What stands between two words is written with the second, since there may be none. */
export class TextWriter {
  /** Directly in front of the next words. */
  opening = "";
  /** In front of that: what makes a line an entry or a heading. */
  private marker = "";
  private readonly parts: string[] = [];
  private breaks = 0;
  private hasGap = false;
  /** Nothing stands in this entry or cell yet: its first paragraph begins no line. */
  private isFresh = false;
  /** Null outside of tables. */
  private row: Row | null = null;
  private readonly outer: { row: Row | null; length: number }[] = [];

  get length(): number {
    return this.parts.length;
  }

  since(length: number): string {
    return this.parts.slice(length).join("");
  }

  /** Directly behind the last words. */
  append(text: string): void {
    this.parts.push(text);
  }

  write(text: string): void {
    const words = text.replace(GAPS, " ");
    // Mails are laid out with tables, whose empty cells hold a no-break space.
    const isEmpty = this.row ? words.trim() === "" : words === " " || words === "";
    if (isEmpty) {
      this.hasGap ||= words !== "";
      return;
    }
    const beginsLine = this.breaks > 0 && words.trim() !== "";
    this.begin(words.startsWith(" "));
    this.parts.push(beginsLine ? words.trimStart().replace(/ $/, "") : words.replace(/^ | $/g, ""));
    this.hasGap = words.endsWith(" ");
  }

  /** Keeps the text's own lines and blanks. */
  writeVerbatim(text: string): void {
    let start = 0;
    let end = text.length;
    while (text[start] === "\n") start += 1;
    while (end > start && text[end - 1] === "\n") end -= 1;
    this.breaks = Math.max(this.breaks, start);
    if (end === start) return;
    this.begin(false);
    this.parts.push(text.slice(start, end));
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

  /** Two breaks leave a blank line. */
  separate(breaks: number): void {
    if (!this.isFresh) this.breaks = Math.max(this.breaks, breaks);
  }

  /** With an empty marker the last entry ends. */
  beginEntry(marker: string): void {
    this.separate(1);
    this.marker = marker;
    this.isFresh = marker !== "";
  }

  /** With the level 0 the heading ends. */
  beginHeading(level: number): void {
    const entry = this.isFresh ? this.marker : "";
    this.marker = level > 0 ? `${entry}${"#".repeat(level)} ` : "";
  }

  passTable(isLeaving: boolean): void {
    if (!isLeaving) {
      this.outer.push({ row: this.row, length: this.length });
      this.row = newRow();
      return;
    }
    const { row = null, length = 0 } = this.outer.pop() ?? {};
    if (row && this.length > length) Object.assign(row, { separator: "", hasWords: true });
    this.row = row;
    this.isFresh = false;
  }

  beginRow(): void {
    // Behind the paragraphs of the last row no blank line is wanted.
    this.breaks = this.row?.hasWords ? 1 : Math.max(this.breaks, 1);
    this.row = newRow();
    this.marker = "";
    this.isFresh = false;
  }

  beginCell(): void {
    this.row ??= newRow();
    if (this.row.cells > 0) this.row.separator += " | ";
    if (this.row.hasWords) this.breaks = 0;
    this.row.cells += 1;
    this.marker = "";
    this.isFresh = true;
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
