interface MemoryLog {
  /** What is said above the first table. */
  preamble: string[];
  /** By heading; rows above any heading stand under "". */
  sections: Sections;
}

type Sections = Map<string, Section>;

interface Section {
  /** The table's column names and the ruler below them. */
  head: string[];
  rows: Set<string>;
}

/** One language for all: machines with different ones would rewrite each other's file for ever. */
const inOrder = new Intl.Collator("en").compare;

/**
 * The old memory tool's log: headings with a table below each. Null when either text also holds something
 * else among its tables, which a merge by rows would lose.
 */
export function mergeMemoryLog(local: string, remote: string): string | null {
  const texts = [remote, local].map((text) => text.split(/\r?\n/));
  if (!texts.flat().some(isRow)) return uniteLines(texts.flat());
  const [theirs, ours] = texts.map(parseMemoryLog);
  if (!theirs || !ours) return null;

  const lines = [...theirs.preamble, ...ours.preamble.filter((line) => !theirs.preamble.includes(line))];
  // A table below the preamble's own words stays there; its heading is not written a second time.
  const sections = uniteSections([...theirs.sections, ...ours.sections], new Set(lines));
  for (const [heading, { head, rows }] of sections) {
    if (heading && lines.length > 0) lines.push("");
    if (heading) lines.push(heading);
    lines.push(...head, ...inTimeOrder(rows));
  }
  return `${lines.join("\n")}\n`;
}

function uniteLines(lines: string[]): string {
  const united = new Map<string, string>();
  for (const line of lines) {
    const key = line.trim();
    if (key && !united.has(key)) united.set(key, line);
  }
  return `${[...united.values()].join("\n")}\n`;
}

function parseMemoryLog(lines: string[]): MemoryLog | null {
  const firstRow = lines.findIndex(isRow);
  const above = (firstRow < 0 ? lines : lines.slice(0, firstRow)).filter((line) => line.trim());
  const said = above.findLastIndex((line) => !isHeading(line)) + 1;
  const preamble = above.slice(0, said);
  const sections: Sections = new Map();
  let heading = preamble.findLast(isHeading) ?? "";
  for (const line of above.slice(said)) {
    heading = line;
    sectionOf(sections, heading);
  }

  const tables = firstRow < 0 ? [] : lines.slice(firstRow);
  for (const [index, line] of tables.entries()) {
    if (isRow(line)) {
      const next = tables[index + 1] ?? "";
      const before = tables[index - 1] ?? "";
      if (isRuler(next) && !isRuler(line)) addHead(sectionOf(sections, heading), [line, next]);
      else if (!isRuler(line) || !isRow(before)) sectionOf(sections, heading).rows.add(line);
    } else if (isHeading(line)) {
      heading = line;
      sectionOf(sections, heading);
    } else if (line.trim()) return null;
  }
  return { preamble, sections };
}

function sectionOf(sections: Sections, heading: string): Section {
  const known = sections.get(heading);
  if (known) return known;
  const section: Section = { head: [], rows: new Set() };
  sections.set(heading, section);
  return section;
}

/** A table has one head. What stands over another one may be a row like any other. */
function addHead(section: Section, head: string[]): void {
  const [names = ""] = head;
  if (section.head.length === 0) section.head = head;
  else if (names && names !== section.head[0]) section.rows.add(names);
}

/** Each row once, under the first heading that has it, and without a heading only when none has it. */
function uniteSections(parts: Iterable<[string, Section]>, preamble: ReadonlySet<string>): Sections {
  const united: Sections = new Map();
  for (const [heading, { head, rows }] of parts) {
    const section = sectionOf(united, preamble.has(heading) ? "" : heading);
    addHead(section, head);
    for (const row of rows) section.rows.add(row);
  }
  const headings = [...united.keys()].filter(Boolean).sort(inOrder);
  const placed = new Set<string>();
  for (const heading of [...headings, ""]) {
    const { rows } = sectionOf(united, heading);
    for (const row of [...rows]) {
      if (placed.has(row)) rows.delete(row);
      placed.add(row);
    }
  }
  return new Map(["", ...headings].map((heading) => [heading, sectionOf(united, heading)]));
}

/** Sorted twice: a row without a time can stand before one row and after an earlier one, so the start decides. */
function inTimeOrder(rows: Iterable<string>): string[] {
  return [...rows].sort(inOrder).sort((a, b) => {
    const [timeA, timeB] = [timeOf(a), timeOf(b)];
    return timeA && timeB && timeA !== timeB ? (timeA < timeB ? -1 : 1) : inOrder(a, b);
  });
}

function timeOf(row: string): string | undefined {
  return /^\|[^|]*?(\d\d:\d\d)/.exec(row)?.[1];
}

function isRow(line: string): boolean {
  return line.startsWith("|");
}

function isHeading(line: string): boolean {
  return line.startsWith("#");
}

/** "|---|:--:|", the line that makes the one above it a head. */
function isRuler(line: string): boolean {
  return /^\|[\s|:]*-[\s|:-]*$/.test(line);
}
