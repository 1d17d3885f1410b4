/**
 * What can stand in a file's name and be typed into a terminal: letters and digits of every script, joined by "-". Some
 * systems write an "é" as two characters, and the same name has to be the same file everywhere. File systems count bytes.
 */
export function plainFileName(text: string, maxBytes: number): string {
  const plain = text
    .normalize("NFC")
    .replace(/[^\p{L}\p{M}\p{N}._-]+/gu, "-")
    .replace(/^[-.]+|[-.]+$/g, "");
  let name = "";
  for (const character of plain) {
    if (Buffer.byteLength(name + character) > maxBytes) break;
    name += character;
  }
  return name;
}
