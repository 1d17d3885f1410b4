import { strFromU8, unzipSync } from "fflate";
import { wordText } from "./word-text.js";

/** Word on the web puts a number behind some names. */
const PART = /^word\/(document|footnotes|endnotes|styles|numbering)\d*\.xml$/;
const MAX_BYTES = 50 * 1024 * 1024;

/** The text of a Word file. Stops the caller for as long as it takes. */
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
