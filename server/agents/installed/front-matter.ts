/** The lines "key: value" at the head of a Markdown file, keys in lower case, values without their quotes. */
export function frontMatterFields(text: string): [key: string, value: string][] {
  const end = text.indexOf("\n---", 3);
  if (!text.startsWith("---") || end < 0) return [];
  return text
    .slice(3, end)
    .split("\n")
    .flatMap((line): [string, string][] => {
      const [, key = "", value = ""] = /^\s*([\w-]+)\s*:(.*)$/.exec(line.trimEnd()) ?? [];
      return key ? [[key.toLowerCase(), value.trim().replace(/^["']|["']$/g, "")]] : [];
    });
}
