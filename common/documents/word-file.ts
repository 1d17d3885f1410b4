import { strFromU8, unzipSync } from "fflate";
import { wordText } from "./word-text.js";

/** The parts of a Word file that have its text. Word on the web adds a number to some of their names. */
const PART = /^word\/(document|footnotes|endnotes|styles|numbering)\d*\.xml$/;
const MAX_BYTES = 50 * 1024 * 1024;

/** Returns the text of a Word file. Blocks the thread until it is done. */
export function wordFileText(bytes: Uint8Array): string {
  const files = unzipSync(bytes, {
    filter: ({ name, originalSize }) => PART.test(name) && originalSize <= MAX_BYTES,
  });
  const parts = Object.fromEntries(
    Object.entries(files).map(([name, part]) => [PART.exec(name)?.[1], strFromU8(part)]),
  );
  if (!parts.document) throw new Error("The DOCX has no document body.");
  return wordText(parts);
}
