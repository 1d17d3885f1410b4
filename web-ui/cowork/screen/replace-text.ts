/**
 * Replaces the whole text of a field as if the user had typed it, so that Ctrl+Z restores the old text. Setting the
 * value by code would not allow that. Returns false if the field can't be edited now.
 */
export function replaceText(field: HTMLTextAreaElement, text: string): boolean {
  if (field.readOnly || field.disabled) return false;
  field.focus();
  field.select();
  return document.execCommand("insertText", false, text);
}
