/*
 * Loads the whole Blob into memory, then extracts its text.
 */
import { wordFileText } from "../../common/documents/word-file.js";

export async function readDocxText(file: Blob): Promise<string> {
  return wordFileText(new Uint8Array(await file.arrayBuffer()));
}
