import { workOnDocument } from "./document-text.js";
import type { WordText } from "./pack-word.js";

export const WORD_TYPE = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";

/** Creates a Word file with a title, a text in simple Markdown and a last paragraph. A long text takes a second. */
export async function buildWordDocument(text: WordText): Promise<Uint8Array> {
  const made = await workOnDocument("word", Buffer.from(JSON.stringify(text)));
  if (made === null) throw new Error("The Word document could not be made.");
  return Buffer.from(made, "base64");
}
