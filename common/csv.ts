export interface CsvTable {
  headers: string[];
  /** One record per row, by header. If two columns have the same name, the later one counts. */
  rows: Record<string, string>[];
}

const DELIMITERS = [",", "\t", ";"] as const;

/**
 * Returns the delimiter that gives the first line the most cells. Spreadsheets in some languages export tabs or
 * semicolons instead of commas.
 */
export function detectDelimiter(text: string): (typeof DELIMITERS)[number] {
  const [line = ""] = text.split("\n", 1);
  const count = (delimiter: string) => line.split(delimiter).length;
  return DELIMITERS.reduce((most, next) => (count(next) > count(most) ? next : most));
}

/** Returns all cells unchanged. Inside quotes, delimiters and line breaks are text. */
export function readCells(text: string, delimiter = ","): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = "";
  /** The start of the text that isn't in `cell` yet. */
  let from = 0;
  const endCell = (at: number) => {
    row.push(cell + text.slice(from, at));
    cell = "";
    from = at + 1;
  };
  for (let at = 0; at < text.length; at += 1) {
    const character = text[at];
    if (character === '"') {
      cell += text.slice(from, at);
      const end = endOfQuoted(text, at + 1);
      cell += text.slice(at + 1, end).replaceAll('""', '"');
      at = end;
      from = end + 1;
    } else if (character === delimiter) endCell(at);
    else if (character === "\n" || character === "\r") {
      endCell(at);
      rows.push(row);
      row = [];
      if (character === "\r" && text[at + 1] === "\n") at += 1;
      from = at + 1;
    }
  }
  cell += text.slice(from);
  if (cell !== "" || row.length > 0) rows.push([...row, cell]);
  return rows;
}

/**
 * Returns the position of the closing quote, or the end of the text if there is none. Two quotes in a row are an
 * escaped one.
 */
function endOfQuoted(text: string, from: number): number {
  for (let at = text.indexOf('"', from); at !== -1; at = text.indexOf('"', at + 2)) {
    if (text[at + 1] !== '"') return at;
  }
  return text.length;
}

export function parseCsv(text: string, delimiter?: string): CsvTable {
  const content = text.replace(/^\uFEFF/, "");
  if (content.trim() === "") return { headers: [], rows: [] };
  const [first = [], ...rest] = readCells(content, delimiter ?? detectDelimiter(content)).filter((row) =>
    row.some((cell) => cell.trim() !== ""),
  );
  const headers = first.map((cell) => cell.trim());
  const rows = rest.map((row) =>
    Object.fromEntries(headers.map((header, index) => [header, (row[index] ?? "").trim()])),
  );
  return { headers, rows };
}

export function csvCell(text: string): string {
  return /[",\n\r]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

export function csvText(rows: readonly (readonly string[])[]): string {
  return rows.map((cells) => cells.map(csvCell).join(",")).join("\n");
}
