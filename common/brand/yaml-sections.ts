/** A top-level entry of a YAML text with all that belongs to it: the lines from `start` up to, without, `end`. */
export interface YamlSection {
  start: number;
  end: number;
}

export function findYamlSection(lines: readonly string[], key: string): YamlSection | null {
  const start = lines.findIndex((line) => line.startsWith(`${key}:`));
  if (start < 0) return null;
  /** A comment belongs to whatever follows it. */
  let comment: number | null = null;
  for (let index = start + 1; index < lines.length; index++) {
    const line = lines[index] ?? "";
    if (isInside(line)) comment = null;
    else if (line.startsWith("#")) comment ??= index;
    else if (line.trim()) return { start, end: comment ?? index };
  }
  return { start, end: comment ?? lines.length };
}

/** Indented lines, and the items of a list that is written from the first column. */
function isInside(line: string): boolean {
  return /^\s+\S/.test(line) || /^-(?:\s|$)/.test(line);
}

/** Gives a key inside the section another value. A key that isn't there is not added. */
export function setYamlSectionValue(
  lines: string[],
  section: YamlSection | null,
  key: string,
  value: string,
): void {
  if (!section) return;
  for (let index = section.start; index < section.end; index++) {
    const line = lines[index] ?? "";
    const indent = /^\s+/.exec(line)?.[0] ?? "";
    if (!indent || !line.startsWith(`${key}:`, indent.length)) continue;
    lines[index] = `${indent}${key}: ${JSON.stringify(value)}`;
    return;
  }
}
