export interface MarkdownHeading {
  level: number;
  text: string;
}

/** Null for any other line. No expression for the whole line: one takes hours when it holds thousands of blanks. */
export function headingIn(line: string): MarkdownHeading | null {
  const level = /^#{1,6}(?=\s)/.exec(line)?.[0].length;
  if (level === undefined) return null;
  const text = line.slice(level).trim();
  let end = text.length;
  while (text[end - 1] === "#") end--;
  return { level, text: text.slice(0, end).trimEnd() };
}
