import { decodeTextFile } from "../../common/lists/decode-text-file.js";
import { showToast } from "../kit/toast-store.js";

/** Those that can be read; the others are named in a toast. */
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
