import { open } from "node:fs/promises";
import { type FileSignature, signatureOf, signatureOfHandle } from "../../lib/atomic-write.js";
import { errorCode } from "../../lib/file-error.js";

const kept = new Map<string, { signature: FileSignature; text: string }>();

/**
 * Returns the text of a project's `meta.json`. Empty if there is none. Reads a file only if it has changed, because
 * open windows ask for all projects every few seconds. Throws if the file can't be read right now, because the project
 * may still be there.
 */
export async function metaText(path: string): Promise<string> {
  try {
    const known = kept.get(path);
    if (known && known.signature === (await signatureOf(path))) return known.text;
    const file = await open(path, "r");
    try {
      const signature = await signatureOfHandle(file);
      const text = await file.readFile("utf8");
      kept.set(path, { signature, text });
      return text;
    } finally {
      await file.close();
    }
  } catch (error) {
    if (!["ENOENT", "ENOTDIR", "EISDIR", "ENAMETOOLONG"].includes(errorCode(error) ?? "")) throw error;
    kept.delete(path);
    return "";
  }
}
