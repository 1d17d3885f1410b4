/**
 * Removes the editor's own mark from the end of a comment's selector. Strangers can send any selector, and a regular
 * expression would take seconds for a long one.
 */
export function plainSelector(selector: string | undefined): string {
  const text = (selector ?? "").trim();
  const mark = text.indexOf("/*@");
  return mark >= 0 && text.endsWith("*/") ? text.slice(0, mark).trimEnd() : text;
}
