/** So many lines are laid out together, or skipped together. */
const PART_LINES = 100;
const TAB_COLUMNS = 4;
const PLAIN_LINE = /^[ -~]*$/;
/** From here on come the scripts whose letters take two columns. */
const FIRST_WIDE = "\u1100";

export interface PatchRows {
  parts: string[][];
  /** Of the longest line. Rows that the browser skips have no width of their own to scroll by. */
  columns: number;
}

export function patchRows(patch: string): PatchRows {
  const lines = patch.split("\n");
  const parts: string[][] = [];
  for (let at = 0; at < lines.length; at += PART_LINES) parts.push(lines.slice(at, at + PART_LINES));
  return { parts, columns: lines.reduce((widest, line) => Math.max(widest, columnsOf(line)), 0) };
}

/** At least as many as the line takes. */
function columnsOf(line: string): number {
  if (PLAIN_LINE.test(line)) return line.length;
  let columns = 0;
  for (const character of line) {
    columns += character === "\t" ? TAB_COLUMNS : character < FIRST_WIDE ? 1 : 2;
  }
  return columns;
}
