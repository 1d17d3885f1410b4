/** A PDF's text keeps the columns of a table by blanks. */
const isRow = (line: string) => line.includes("  ");

/** Leaves out the blanks that all rows have in common: the pane is narrower than a page. */
export function narrowColumns(text: string): string {
  const lines = text.split("\n");
  const used: boolean[] = [];
  for (const row of lines.filter(isRow))
    for (let column = 0; column < row.length; column++) if (row[column] !== " ") used[column] = true;
  // Two blanks keep columns apart.
  const isKept = (column: number) => used[column] || used[column - 1] || used[column - 2];
  const narrow = (row: string) =>
    row
      .split("")
      .filter((_, column) => isKept(column))
      .join("");
  return lines.map((line) => (isRow(line) ? narrow(line) : line)).join("\n");
}

export interface Stretch {
  start: number;
  text: string;
  /** A break would tear its columns apart. */
  isTable: boolean;
}

/** Lines of the same kind, together. */
export function stretchesOf(text: string): Stretch[] {
  const stretches: Stretch[] = [];
  let start = 0;
  for (const line of text.split(/(?<=\n)/)) {
    const isTable = isRow(line);
    const last = stretches.at(-1);
    if (last?.isTable === isTable) last.text += line;
    else stretches.push({ start, text: line, isTable });
    start += line.length;
  }
  return stretches;
}
