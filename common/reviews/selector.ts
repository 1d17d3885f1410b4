/**
 * Removes the editor's own mark from the end of a comment's selector. Doesn't use a regular expression, because
 * strangers can send any selector, and a long one would take seconds.
 */
export function plainSelector(selector: string | undefined): string {
  const text = (selector ?? "").trim();
  const mark = text.indexOf("/*@");
  return mark >= 0 && text.endsWith("*/") ? text.slice(0, mark).trimEnd() : text;
}
