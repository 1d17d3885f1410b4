/**
 * Turns HTML into trimmed, non-empty lines of text, where line breaks and the ends of blocks start
 * a new line.
 */
const ENTITIES: readonly [entity: string, text: string][] = [
  ["&nbsp;", " "],
  ["&amp;", "&"],
  ["&lt;", "<"],
  ["&gt;", ">"],
  ["&quot;", '"'],
  ["&#39;", "'"],
];

/** A task's description as plain lines. */
export function htmlToText(html: string | null | undefined): string {
  let text = (html ?? "")
    .replace(/<\s*br\s*\/?\s*>/gi, "\n")
    .replace(/<\/\s*(?:p|div|li|h[1-6]|tr)\s*>/gi, "\n")
    .replace(/<[^<>]*>/g, "");
  // Entities are decoded after the tags are removed, so that an escaped angle bracket stays as
  // text.
  for (const [entity, character] of ENTITIES) text = text.replaceAll(entity, character);
  const lines = text.replace(/ {2,}/g, " ").split("\n");
  return lines
    .map((line) => line.trim())
    .filter(Boolean)
    .join("\n");
}
