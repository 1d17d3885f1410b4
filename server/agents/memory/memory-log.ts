interface MemoryLog {
  /** The text above the first table. */
  preamble: string[];
  /** The tables, by the heading above them. Rows above any heading are under "". */
  sections: Sections;
}

type Sections = Map<string, Section>;

interface Section {
  /** The line with the column names, and the ruler below it. */
  head: string[];
  rows: Set<string>;
}

/** All machines sort by the same language. Otherwise they would rewrite each other's files forever. */
const compareNames = new Intl.Collator("en").compare;

/**
 * Merges the logs of the old memory tool, which have headings with a table below each. Null if either log has other
 * text between its tables, because merging by rows would lose that.
 */
export function mergeMemoryLog(local: string, remote: string): string | null {
  const texts = [remote, local].map((text) => text.split(/\r?\n/));
  if (!texts.flat().some(isRow)) return uniteLines(texts.flat());
  const [theirs, ours] = texts.map(parseMemoryLog);
  if (!theirs || !ours) return null;

  const lines = [...theirs.preamble, ...ours.preamble.filter((line) => !theirs.preamble.includes(line))];
  // If the preamble already contains a table's heading, the table follows it without repeating the heading.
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

/**
 * Sets the table's head if it has none. Otherwise keeps the first line of a different head as a row, because it may be
 * one.
 */
function addHead(section: Section, head: string[]): void {
  const [names = ""] = head;
  if (section.head.length === 0) section.head = head;
  else if (names && names !== section.head[0]) section.rows.add(names);
}

/**
 * Keeps each row once, under the first heading that has it. A row only stays without a heading if no heading has it.
 */
function uniteSections(parts: Iterable<[string, Section]>, preamble: ReadonlySet<string>): Sections {
  const united: Sections = new Map();
  for (const [heading, { head, rows }] of parts) {
    const section = sectionOf(united, preamble.has(heading) ? "" : heading);
    addHead(section, head);
    for (const row of rows) section.rows.add(row);
  }
  const headings = [...united.keys()].filter(Boolean).sort(compareNames);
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

/**
 * Sorts rows by time. Rows without a time have no clear position among the others, so all rows are sorted by text
 * first. Otherwise each machine could get another order.
 */
function inTimeOrder(rows: Iterable<string>): string[] {
  return [...rows].sort(compareNames).sort((a, b) => {
    const [timeA, timeB] = [timeOf(a), timeOf(b)];
    return timeA && timeB && timeA !== timeB ? (timeA < timeB ? -1 : 1) : compareNames(a, b);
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

/** Matches "|---|:--:|", the line below a table's column names. */
function isRuler(line: string): boolean {
  return /^\|[\s|:]*-[\s|:-]*$/.test(line);
}
