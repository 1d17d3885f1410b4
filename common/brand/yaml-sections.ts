/** The lines of a top-level entry in a YAML text. `end` is the index of the first line after it. */
export interface YamlSection {
  start: number;
  end: number;
}

export function findYamlSection(lines: readonly string[], key: string): YamlSection | null {
  const start = lines.findIndex((line) => line.startsWith(`${key}:`));
  if (start < 0) return null;
  /** The index of the line where a comment starts that may belong to the next section. */
  let comment: number | null = null;
  for (let index = start + 1; index < lines.length; index++) {
    const line = lines[index] ?? "";
    if (isInside(line)) comment = null;
    else if (line.startsWith("#")) comment ??= index;
    else if (line.trim()) return { start, end: comment ?? index };
  }
  return { start, end: comment ?? lines.length };
}

/** Whether a line belongs to the section above it, because it is indented or an item of an unindented list. */
function isInside(line: string): boolean {
  return /^\s+\S/.test(line) || /^-(?:\s|$)/.test(line);
}

/** Changes the value of a key in the section. Doesn't add a missing key. */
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
