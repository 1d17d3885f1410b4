const FIELD = /^\s*([\w-]+)\s*:(.*)$/;
/** Matches a mark such as `>-`, which means that a field's value is on the lines below it. */
const BLOCK = /^[|>][-+\d]*(?:\s+#.*)?$/;

/**
 * Returns the "key: value" fields at the start of a Markdown file, with keys in lower case and values without quotes.
 * Indented lines below a field belong to its value, and are joined to one line.
 */
export function frontMatterFields(text: string): [key: string, value: string][] {
  const end = text.indexOf("\n---", 3);
  if (!text.startsWith("---") || end < 0) return [];
  const fields: { key: string; indent: number; lines: string[] }[] = [];
  for (const line of text.slice(3, end).split("\n")) {
    const indent = line.search(/\S/);
    if (indent < 0) continue;
    const field = fields.at(-1);
    const [, key = "", value = ""] = FIELD.exec(line.trimEnd()) ?? [];
    if (field && indent > field.indent) field.lines.push(line.trim());
    else if (key) fields.push({ key: key.toLowerCase(), indent, lines: [value.trim()] });
  }
  return fields.map(({ key, lines: [first = "", ...below] }) => {
    const value = [...(BLOCK.test(first) ? [] : [first]), ...below].join(" ").trim();
    return [key, value.replace(/^["']|["']$/g, "")];
  });
}
