/** Joins the classes that apply. Later ones don't replace earlier ones: variants must not overlap. */
export function classNames(...parts: (string | false | null | undefined)[]): string {
  return parts.filter(Boolean).join(" ");
}
