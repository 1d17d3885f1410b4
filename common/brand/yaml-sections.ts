/** A top-level entry of a YAML text with all that belongs to it: the lines from `start` up to, without, `end`. */
export interface YamlSection {
  start: number;
  end: number;
}

export function findYamlSection(lines: readonly string[], key: string): YamlSection | null {
  const start = lines.findIndex((line) => line.startsWith(`${key}:`));
  if (start < 0) return null;
  let end = start + 1;
  // Blank lines and comments belong to whatever follows them.
  for (let index = end; index < lines.length; index++) {
    const line = lines[index] ?? "";
    if (isInside(line)) end = index + 1;
    else if (line.trim() && !line.startsWith("#")) break;
  }
  return { start, end };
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
