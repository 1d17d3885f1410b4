import { withoutEnd } from "./without-end.js";

const MOST_BYTES = 120;

/**
 * What can stand in a file's name and be typed into a terminal: letters and digits of every script, joined by "-". Some
 * systems write an "é" as two characters, and the same name has to be the same file everywhere. File systems count bytes.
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

/** A title as the name of a file, without an ending. */
export function fileNameOf(title: string, otherwise: string): string {
  const words = title.toLowerCase().replace(/[._-]+/g, " ");
  return plainFileName(words, MOST_BYTES).replace(/-$/, "") || otherwise;
}
