const BLANK_LINE = /^[^\S\n]*\n[^\S\n]*\n/;

/**
 * Returns what others have added after a text, as a paragraph of its own. Empty if nothing was added. Null if the text
 * itself has changed.
 */
export function additionTo(original: string, stored: string): string | null {
  const base = original.trimEnd();
  if (!stored.startsWith(base)) return null;
  const behind = stored.slice(base.length);
  // Text that continues without a blank line isn't an addition, but an edit from another window.
  return base === "" || !behind.trim() || BLANK_LINE.test(behind) ? behind.trim() : null;
}

/**
 * Returns edited notes, with what others have added to the stored notes since the edit began. Ignores spaces at the
 * end, because additions trim them.
 */
export function withAddedNotes(edited: string, original: string, stored: string): string {
  const addition = additionTo(original, stored);
  // Don't add the same text twice. If a response got lost, the page sends its edit again, still based on the old notes.
  if (!addition || edited.includes(addition)) return edited;
  return edited.trim() ? `${edited.trimEnd()}\n\n${addition}` : addition;
}

/** Whether the stored text has all lines that an edit added. Others may have written between them. */
export function hasNewLines(edited: string, original: string, stored: string): boolean {
  const [before, now] = [original, stored].map((text) => new Set(text.split(/\r?\n/)));
  const added = edited.split(/\r?\n/).filter((line) => line.trim() && !before?.has(line));
  return added.length > 0 && added.every((line) => now?.has(line));
}
