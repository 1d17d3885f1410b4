export interface MarkdownHeading {
  level: number;
  text: string;
}

/**
 * Parses a heading; null for any other line. Doesn't use one regular expression for the whole line, because that could
 * take hours if the line has thousands of spaces.
 */
export function parseHeading(line: string): MarkdownHeading | null {
  const level = /^#{1,6}(?=\s)/.exec(line)?.[0].length;
  if (level === undefined) return null;
  const text = line.slice(level).trim();
  let end = text.length;
  while (text[end - 1] === "#") end--;
  return { level, text: text.slice(0, end).trimEnd() };
}
