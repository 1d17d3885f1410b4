import { withoutEnd } from "./without-end.js";

const MOST_BYTES = 120;

/**
 * Converts a text to a file name that can be typed into a terminal: letters and digits of any script, joined by "-".
 * Accents are normalized, because some systems write "é" as two characters. The limit is in bytes, as in file systems.
 */
export function plainFileName(text: string, maxBytes: number): string {
  const joined = text.normalize("NFC").replace(/[^\p{L}\p{M}\p{N}._-]+/gu, "-");
  const plain = withoutEnd(joined.replace(/^[-.]+/, ""), "-.");
  const encoder = new TextEncoder();
  let name = "";
  let bytes = 0;
  for (const character of plain) {
    bytes += encoder.encode(character).length;
    if (bytes > maxBytes) break;
    name += character;
  }
  return name;
}

/** Converts a title to a file name without an extension. `otherwise` is used if nothing is left of the title. */
export function fileNameOf(title: string, otherwise: string): string {
  const words = title.toLowerCase().replace(/[._-]+/g, " ");
  return plainFileName(words, MOST_BYTES).replace(/-$/, "") || otherwise;
}
