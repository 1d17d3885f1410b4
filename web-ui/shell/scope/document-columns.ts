/** Whether a line belongs to a table. The text of a PDF uses spaces to separate columns. */
const isRow = (line: string) => line.includes("  ");

/** Removes the spaces that all rows have in common, because the pane is narrower than a page. */
export function narrowColumns(text: string): string {
  const lines = text.split("\n");
  const used: boolean[] = [];
  for (const row of lines.filter(isRow))
    for (let column = 0; column < row.length; column++) if (row[column] !== " ") used[column] = true;
  // Keeps two spaces between columns.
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
  /** Whether these lines belong to a table. They must not wrap, otherwise its columns wouldn't line up. */
  isTable: boolean;
}

/** Groups consecutive lines of the same kind. */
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
