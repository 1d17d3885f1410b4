import { isFocusFree } from "../kit/focus-free.js";
export function insertAtRange(
  text: string,
  start: number,
  end: number,
  insert: string,
): { value: string; cursor: number } {
  const from = Math.min(Math.max(0, start), text.length);
  const to = Math.min(Math.max(from, end), text.length);
  return { value: text.slice(0, from) + insert + text.slice(to), cursor: from + insert.length };
}

/**
 * The field's text with something inserted behind what is selected, for the caller to set. Nothing is removed, and
 * somebody who types elsewhere by now keeps the focus: what is inserted may come from an upload that took a while.
 */
export function insertAtCursor(field: HTMLTextAreaElement, insert: string): string {
  const at = field.selectionEnd ?? field.value.length;
  const { value, cursor } = insertAtRange(field.value, at, at, insert);
  const mayFocus = isFocusFree() || document.activeElement === field;
  // Once the caller has set the new text.
  setTimeout(() => {
    if (!field.isConnected) return;
    if (mayFocus) field.focus();
    // Also where somebody else has the focus: the next file is named behind this one.
    field.setSelectionRange(cursor, cursor);
  });
  return value;
}
