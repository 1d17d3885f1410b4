const BLANK_LINE = /^[^\S\n]*\n[^\S\n]*\n/;

/**
 * An edited text of notes, with what others have written behind the stored ones since the edit began. Blanks at the
 * end don't count: whoever writes on trims them.
 */
export function withAddedNotes(edited: string, begunFrom: string, stored: string): string {
  const base = begunFrom.trimEnd();
  if (!stored.startsWith(base)) return edited;
  const behind = stored.slice(base.length);
  // Text that goes on without a blank line was typed there, in another window.
  const addition = base === "" || BLANK_LINE.test(behind) ? behind.trim() : "";
  // An answer that got lost makes the page send the same text, or more of it, from the same beginning again.
  if (!addition || edited.includes(addition)) return edited;
  return edited.trim() ? `${edited.trimEnd()}\n\n${addition}` : addition;
}
