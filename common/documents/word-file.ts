import { strFromU8, unzipSync } from "fflate";
import { wordText } from "./word-text.js";

const BODY = "word/document.xml";
const FOOTNOTES = "word/footnotes.xml";
const MAX_BYTES = 50 * 1024 * 1024;

/** The text of a Word file. Stops the caller for as long as it takes. */
export function wordFileText(bytes: Uint8Array): string {
  const files = unzipSync(bytes, {
    filter: ({ name, originalSize }) => [BODY, FOOTNOTES].includes(name) && originalSize <= MAX_BYTES,
  });
  const { [BODY]: body, [FOOTNOTES]: footnotes } = files;
  if (!body) throw new Error("The DOCX has no document body.");
  return wordText(strFromU8(body), footnotes && strFromU8(footnotes));
}
