import { randomUUID } from "node:crypto";
import { open, rename, rm } from "node:fs/promises";
import { extname, join } from "node:path";

const MAX_CHARACTERS = 200;
/** File systems allow 255 bytes. This leaves room for a number, because two files may have the same name. */
const MAX_BYTES = 240;

/** Turns an attachment's name, which a stranger chose, into a safe file name. */
export function attachmentFileName(given: string, now = Date.now()): string {
  const name = given.trim() || `attachment-${now}.bin`;
  const safe = name.replace(/[/\\\u0000-\u001f\u007f]/g, "_").replace(/^\.+/, "_");
  return shorten(safe) || "attachment.bin";
}

/** Shortens the name but keeps its extension, because without it an agent can't tell what the file is. */
function shorten(name: string): string {
  const extension = Buffer.byteLength(extname(name)) <= 20 ? extname(name) : "";
  const stem = [...name.slice(0, name.length - extension.length)].slice(0, MAX_CHARACTERS - extension.length);
  while (stem.length > 0 && Buffer.byteLength(stem.join("") + extension) > MAX_BYTES) stem.pop();
  return stem.join("") + extension;
}

/**
 * Returns the name, numbered if it is already taken, and adds it to `taken`. Two files of one mail may have the same
 * name.
 */
export function takeFreeName(name: string, taken: Set<string>): string {
  const extension = extname(name);
  const stem = name.slice(0, name.length - extension.length);
  let free = name;
  // Compare names in lower case, because some file systems ignore case.
  for (let count = 2; taken.has(free.toLowerCase()); count += 1) free = `${stem}-${count}${extension}`;
  taken.add(free.toLowerCase());
  return free;
}

/** Writes a file in pieces. It only gets its name once it is complete. */
export async function writeWholeFile(
  folder: string,
  name: string,
  produce: (write: (piece: Uint8Array) => Promise<void>) => Promise<void>,
): Promise<string> {
  const temporary = join(folder, `.part-${randomUUID()}`);
  const path = join(folder, name);
  try {
    const file = await open(temporary, "wx", 0o600);
    try {
      await produce((piece) => file.writeFile(piece));
    } finally {
      await file.close();
    }
    await rename(temporary, path);
    return path;
  } finally {
    await rm(temporary, { force: true }).catch(() => undefined);
  }
}
