/**
 * Puts a text in the place of all that a field holds, as if it had been typed: Ctrl+Z brings the old one back, which a
 * value set by code would not allow. False when the field takes nothing now.
 */
export function replaceText(field: HTMLTextAreaElement, text: string): boolean {
  if (field.readOnly || field.disabled) return false;
  field.focus();
  field.select();
  return document.execCommand("insertText", false, text);
}
