/** Joins the classes that apply. A later class doesn't override an earlier one, so no two may set the same style. */
export function classNames(...parts: (string | false | null | undefined)[]): string {
  return parts.filter(Boolean).join(" ");
}
