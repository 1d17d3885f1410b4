import { strFromU8, unzipSync } from "fflate";
import { wordText } from "../../common/documents/word-text.js";

const BODY = "word/document.xml";
const MAX_BODY_BYTES = 50 * 1024 * 1024;

/** The text of a Word file. */
export async function readDocxText(file: Blob): Promise<string> {
  const files = unzipSync(new Uint8Array(await file.arrayBuffer()), {
    filter: ({ name, originalSize }) => name === BODY && originalSize <= MAX_BODY_BYTES,
  });
  const body = files[BODY];
  if (!body) throw new Error("The DOCX has no document body.");
  return wordText(strFromU8(body));
}
