import { workOnDocument } from "./document-text.js";
import type { WordText } from "./pack-word.js";

export const WORD_TYPE = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";

/**
 * Creates a Word file with the title, the body and, as the last paragraph, the description. Can take a second for a
 * long text.
 */
export async function buildWordDocument(text: WordText): Promise<Uint8Array> {
  const made = await workOnDocument("word", Buffer.from(JSON.stringify(text)));
  if (made === null) throw new Error("The Word document could not be made.");
  return Buffer.from(made, "base64");
}
