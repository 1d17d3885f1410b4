interface KnowledgeFile {
  preamble: string[];
  /** The lines below each "## " heading. */
  sections: Map<string, string[]>;
}

/**
 * Merges the knowledge files of the old memory tool, which have sections ("## ") with entries ("### " or single lines).
 * Keeps the entries of both sides. If both have an entry, adds the lines that only this machine has. Null if there are
 * no sections.
 */
export function mergeVoxbury(local: string, remote: string): string | null {
  const ours = parseKnowledge(local);
  const theirs = parseKnowledge(remote);
  if (ours.sections.size === 0 && theirs.sections.size === 0) return null;
  const headings = new Set([...theirs.sections.keys(), ...ours.sections.keys()]);
  const sections = [...headings].map((heading) =>
    [heading, ...uniteEntries(theirs.sections.get(heading) ?? [], ours.sections.get(heading) ?? [])].join(
      "\n\n",
    ),
  );
  const preamble = withNewLines(theirs.preamble, ours.preamble).join("\n").trimEnd();
  return `${[preamble, ...sections].join("\n\n").trim()}\n`;
}

function parseKnowledge(text: string): KnowledgeFile {
  const preamble: string[] = [];
  const sections = new Map<string, string[]>();
  let current = preamble;
  for (const line of text.split(/\r?\n/)) {
    if (!line.startsWith("## ")) {
      current.push(line);
      continue;
    }
    const heading = line.trimEnd();
    current = sections.get(heading) ?? [];
    sections.set(heading, current);
  }
  return { preamble, sections };
}

function uniteEntries(theirs: string[], ours: string[]): string[] {
  const united = splitEntries(theirs);
  for (const [key, lines] of splitEntries(ours)) {
    const known = united.get(key);
    united.set(key, known ? withNewLines(known, lines) : lines);
  }
  return [...united.values()].map((lines) => lines.join("\n").trimEnd());
}

/** Returns the lines of each entry, by the entry's trimmed first line. */
function splitEntries(lines: string[]): Map<string, string[]> {
  const entries = new Map<string, string[]>();
  let open: string[] | null = null;
  for (const line of lines) {
    if (open && !line.startsWith("### ")) {
      open.push(line);
      continue;
    }
    const key = line.trim();
    if (!key) continue;
    const known = entries.get(key);
    const entry = known ?? [line];
    entries.set(key, entry);
    if (line.startsWith("### ")) open = entry;
  }
  return entries;
}

/** Returns `lines`, followed by those of `others` that it doesn't contain yet. */
function withNewLines(lines: string[], others: string[]): string[] {
  const known = new Set(lines.map((line) => line.trim()));
  const added: string[] = [];
  for (const line of others) {
    const key = line.trim();
    if (!key || known.has(key)) continue;
    known.add(key);
    added.push(line);
  }
  return added.length === 0 ? lines : [...trimBlankEnd(lines), ...added];
}

function trimBlankEnd(lines: string[]): string[] {
  return lines.slice(0, lines.findLastIndex((line) => line.trim()) + 1);
}
