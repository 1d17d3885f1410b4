/** Phrases that people use to mark what the team should remember. */
export const MEMORY_TRIGGER_PHRASES = [
  "remember:",
  "decision:",
  "we decided",
  "the bug was",
  "gotcha:",
  "for future reference:",
];

/**
 * Quotes the marked lines in a text that an agent wrote, if the text that it was given (`madeOf`) contains quotes from
 * outside. The agent may have copied a stranger's words, which must not become the team's memory.
 */
export function quoteMarkedLines(text: string, madeOf: string): string {
  if (!/^[ \t]*>/m.test(madeOf)) return text;
  const marked = new Set(markedLines(text));
  return text
    .split("\n")
    .map((line) => (marked.has(line.trim()) ? `> ${line.trim()}` : line))
    .join("\n");
}

/**
 * Returns the marked lines of a text without duplicates. Ignores lines that start with ">", because somebody else wrote
 * them.
 */
export function markedLines(text: string): string[] {
  const lines = text.split("\n").map((line) => line.trim());
  const marked = lines.filter((line) => {
    // Ignore invisible characters inside a phrase, because terminals remove them, and the line would then be marked.
    const words = line.replace(/\p{Cf}/gu, "").toLowerCase();
    return !line.startsWith(">") && MEMORY_TRIGGER_PHRASES.some((phrase) => words.includes(phrase));
  });
  return [...new Set(marked)];
}
