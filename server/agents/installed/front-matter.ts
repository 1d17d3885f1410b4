const FIELD = /^\s*([\w-]+)\s*:(.*)$/;
/** Says that the value stands in the lines below. */
const BLOCK = /^[|>][-+\d]*(?:\s+#.*)?$/;

/**
 * The fields "key: value" at the head of a Markdown file, keys in lower case, values without their quotes. What is
 * indented below a field belongs to its value, which is given on one line.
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
