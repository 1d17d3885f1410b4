import { numberedCharacter } from "../html/references.js";

/** Text that was struck out, and the codes of fields such as page numbers. */
const NOT_IN_PRINT = /<w:(delText|instrText)\b[^<>]*>[^<]*/g;
const TAG = /<[^<>]*>/g;
const LINE_END = /^<(?:w:(?:br|cr)(?:\s[^<>]*)?\/|\/w:p\s*)>$/;
const TAB = /^<w:tab\s*\/>$/;

const REFERENCE = /&(?:#x([0-9a-f]+)|#(\d+)|(amp|lt|gt|quot|apos));/gi;
const NAMED: Readonly<Record<string, string>> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

/** The text of a Word document, a line for each paragraph, from its `word/document.xml`. */
export function wordText(xml: string): string {
  const text = xml.replace(NOT_IN_PRINT, "").replace(TAG, textOfTag).replace(REFERENCE, decode);
  return text
    .split("\n")
    .flatMap((line) => line.trim() || [])
    .join("\n");
}

function textOfTag(tag: string): string {
  if (LINE_END.test(tag)) return "\n";
  return TAB.test(tag) ? "\t" : "";
}

function decode(reference: string, hexadecimal?: string, decimal?: string, name?: string): string {
  if (name !== undefined) return NAMED[name] ?? reference;
  return numberedCharacter(hexadecimal, decimal) ?? reference;
}
