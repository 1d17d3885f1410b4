const BLANK_LINE = /^[^\S\n]*\n[^\S\n]*\n/;

/**
 * What others have written behind a text, as a paragraph of its own; "" where they wrote nothing. Null for a text that
 * became another one.
 */
export function additionTo(begunFrom: string, stored: string): string | null {
  const base = begunFrom.trimEnd();
  if (!stored.startsWith(base)) return null;
  const behind = stored.slice(base.length);
  // Text that goes on without a blank line was typed there, in another window.
  return base === "" || !behind.trim() || BLANK_LINE.test(behind) ? behind.trim() : null;
}

/**
 * An edited text of notes, with what others have written behind the stored ones since the edit began. Blanks at the
 * end don't count: whoever writes on trims them.
 */
export function withAddedNotes(edited: string, begunFrom: string, stored: string): string {
  const addition = additionTo(begunFrom, stored);
  // An answer that got lost makes the page send the same text, or more of it, from the same beginning again.
  if (!addition || edited.includes(addition)) return edited;
  return edited.trim() ? `${edited.trimEnd()}\n\n${addition}` : addition;
}

/** Whether all lines that somebody has added to a text stand in the stored one, where others may have written between. */
export function hasNewLines(edited: string, begunFrom: string, stored: string): boolean {
  const [before, now] = [begunFrom, stored].map((text) => new Set(text.split(/\r?\n/)));
  const added = edited.split(/\r?\n/).filter((line) => line.trim() && !before?.has(line));
  return added.length > 0 && added.every((line) => now?.has(line));
}
