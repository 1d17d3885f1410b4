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
 * Inserts a text after the selection without replacing it, and returns the field's new text for the caller to set. A
 * user who is typing elsewhere keeps the focus, because the text may come from an upload that took a while.
 */
export function insertAtCursor(field: HTMLTextAreaElement, insert: string): string {
  const at = field.selectionEnd ?? field.value.length;
  const { value, cursor } = insertAtRange(field.value, at, at, insert);
  const mayFocus = isFocusFree() || document.activeElement === field;
  // Runs after the caller has set the new text.
  setTimeout(() => {
    if (!field.isConnected) return;
    if (mayFocus) field.focus();
    // Moves the cursor even if the field doesn't have the focus, so that the next file is inserted after this one.
    field.setSelectionRange(cursor, cursor);
  });
  return value;
}
