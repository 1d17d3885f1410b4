/** The browser lays out or skips this many lines at a time. */
const PART_LINES = 100;
const TAB_COLUMNS = 4;
const PLAIN_LINE = /^[ -~]*$/;
/** Characters from this one on can be two columns wide. */
const FIRST_WIDE = "\u1100";

export interface PatchRows {
  parts: string[][];
  /**
   * The width of the longest line. The page needs it to scroll sideways, because rows that the browser skips have no
   * width.
   */
  columns: number;
}

export function patchRows(patch: string): PatchRows {
  const lines = patch.split("\n");
  const parts: string[][] = [];
  for (let at = 0; at < lines.length; at += PART_LINES) parts.push(lines.slice(at, at + PART_LINES));
  return { parts, columns: lines.reduce((widest, line) => Math.max(widest, columnsOf(line)), 0) };
}

/** Returns at least as many columns as the line needs. */
function columnsOf(line: string): number {
  if (PLAIN_LINE.test(line)) return line.length;
  let columns = 0;
  for (const character of line) {
    columns += character === "\t" ? TAB_COLUMNS : character < FIRST_WIDE ? 1 : 2;
  }
  return columns;
}
