/**
 * A comment's selector without the editor's own mark, which may stand behind it. Its sender made it, and a pattern would
 * take seconds for a long one.
 */
export function plainSelector(selector: string | undefined): string {
  const text = (selector ?? "").trim();
  const mark = text.indexOf("/*@");
  return mark >= 0 && text.endsWith("*/") ? text.slice(0, mark).trimEnd() : text;
}
