import { copyFile, mkdir, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { typedFolder } from "../../lib/typed-folder.js";

const MAX_BYTES = 50 * 1024 * 1024;

/**
 * Copies up to 50 MB of tables and text files from a folder, without its subfolders. Returns the number of copies. The
 * agent gets no other files, because it reads pages by strangers.
 */
export async function copyExports(from: string, into: string): Promise<number> {
  const folder = typedFolder(from);
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const names = entries
    .filter((entry) => entry.isFile() && /\.(?:csv|tsv|txt)$/i.test(entry.name))
    .map(({ name }) => name)
    .sort();
  let copied = 0;
  let bytes = 0;
  await mkdir(into, { recursive: true });
  for (const name of names) {
    const { size } = await stat(join(folder, name));
    if (bytes + size > MAX_BYTES) continue;
    await copyFile(join(folder, name), join(into, name));
    bytes += size;
    copied += 1;
  }
  return copied;
}
