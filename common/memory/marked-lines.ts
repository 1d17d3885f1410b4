/** Words with which people mark what the team should remember. */
export const MEMORY_TRIGGER_PHRASES = [
  "remember:",
  "decision:",
  "we decided",
  "the bug was",
  "gotcha:",
  "for future reference:",
];

/** What an agent has made of a text. Where others' words were in that, what is marked is as little the team's as they. */
export function quoteMarkedLines(text: string, madeOf: string): string {
  if (!/^[ \t]*>/m.test(madeOf)) return text;
  const marked = new Set(markedLines(text));
  return text
    .split("\n")
    .map((line) => (marked.has(line.trim()) ? `> ${line.trim()}` : line))
    .join("\n");
}

/** The lines of a text that are marked so, each once. What stands behind a ">" is somebody else's. */
export function markedLines(text: string): string[] {
  const lines = text.split("\n").map((line) => line.trim());
  const marked = lines.filter((line) => {
    // Terminals drop letters that nobody sees, so they can't part a mark either.
    const words = line.replace(/\p{Cf}/gu, "").toLowerCase();
    return !line.startsWith(">") && MEMORY_TRIGGER_PHRASES.some((phrase) => words.includes(phrase));
  });
  return [...new Set(marked)];
}
