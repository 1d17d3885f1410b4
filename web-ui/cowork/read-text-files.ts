import { decodeTextFile } from "../../common/lists/decode-text-file.js";
import { showToast } from "../kit/toast-store.js";

/** Returns the files that can be read. Tells the user which ones can't. */
export async function readTextFiles(files: readonly File[]): Promise<{ name: string; text: string }[]> {
  const read = files.map(async (file) => {
    try {
      return [{ name: file.name, text: decodeTextFile(new Uint8Array(await file.arrayBuffer())) }];
    } catch {
      showToast(`Couldn't read ${file.name}`, "error");
      return [];
    }
  });
  return (await Promise.all(read)).flat();
}
