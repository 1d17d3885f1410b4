/** A comment's selector without the editor's own mark, which may stand behind it. */
export function plainSelector(selector: string | undefined): string {
  return (selector ?? "").replace(/\s*\/\*@.*?\*\/\s*$/s, "").trim();
}
