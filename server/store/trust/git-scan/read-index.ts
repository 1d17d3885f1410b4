import type { FileHandle } from "node:fs/promises";

const SIGNATURE = "DIRC";
const HEADER_BYTES = 12;
const HASH_BYTES = 20;
const MODE_AT = 24;
const HASH_AT = 40;
const FLAGS_AT = HASH_AT + HASH_BYTES;
const EXTENDED = 0x4000;
/** The length that is stored for all longer names. */
const LONG_NAME = 0xfff;
const GITLINK = 0o160000;

const WINDOW_BYTES = 256 * 1024;
/** Enough for every entry, because no system has longer names. */
const MAX_ENTRY_BYTES = 32 * 1024;

/**
 * Returns what `git ls-files -s -z` prints about submodules and about the files at `paths`, but reads it from the index
 * itself. Every commit by an agent changes the index, and starting git takes longer than this. Null if only git can
 * read the index, because it is split, sparse, compressed or uses SHA-256.
 *
 * The index has an entry for each file of the repository. So this reads it in parts, and the server can serve its
 * terminals in between.
 */
export async function listFromIndex(
  file: Pick<FileHandle, "read">,
  size: number,
  paths: readonly string[],
): Promise<string | null> {
  const end = size - HASH_BYTES;
  if (end <= HEADER_BYTES) return null;
  const bytes = Buffer.allocUnsafe(Math.min(size, WINDOW_BYTES));
  /** The position in the file at which `bytes` begins. */
  let start = 0;
  async function showFrom(position: number): Promise<void> {
    start = position;
    const wanted = Math.min(bytes.length, size - start);
    for (let filled = 0; filled < wanted; ) {
      const { bytesRead } = await file.read(bytes, filled, wanted - filled, start + filled);
      if (bytesRead === 0) throw new Error("The index has become shorter.");
      filled += bytesRead;
    }
  }

  await showFrom(0);
  const version = bytes.readUInt32BE(4);
  if (bytes.toString("latin1", 0, 4) !== SIGNATURE || (version !== 2 && version !== 3)) return null;
  const names = new Set(paths.map((path) => Buffer.from(path).toString("latin1")));
  const lengths = new Set([...names].map((name) => name.length));
  let listing = "";
  let position = HEADER_BYTES;
  for (let left = bytes.readUInt32BE(8); left > 0; left--) {
    if (position + FLAGS_AT + 4 > end) return null;
    if (position + MAX_ENTRY_BYTES > start + bytes.length && start + bytes.length < size) {
      await showFrom(position);
    }
    const at = position - start;
    const flags = bytes.readUInt16BE(at + FLAGS_AT);
    const nameAt = at + FLAGS_AT + (flags & EXTENDED ? 4 : 2);
    const noted = flags & LONG_NAME;
    const nameEnd = noted < LONG_NAME ? nameAt + noted : bytes.indexOf(0, nameAt);
    if (start + nameEnd >= end || bytes[nameEnd] !== 0) return null;
    const mode = bytes.readUInt32BE(at + MODE_AT);
    const isWanted =
      mode === GITLINK ||
      (lengths.has(nameEnd - nameAt) && names.has(bytes.toString("latin1", nameAt, nameEnd)));
    if (isWanted) {
      const hash = bytes.toString("hex", at + HASH_AT, at + FLAGS_AT);
      const name = bytes.toString("utf8", nameAt, nameEnd);
      listing += `${mode.toString(8)} ${hash} ${(flags >> 12) & 3}\t${name}\0`;
    }
    // Skip the entry and its padding of one to eight zeros.
    position += (nameEnd - at + 8) & ~7;
  }

  // Skip the extensions. Git may only ignore those that begin with a capital letter, so leave an index with any other
  // to git.
  while (position + 8 <= end) {
    if (position + 8 > start + bytes.length) await showFrom(position);
    const at = position - start;
    const first = bytes[at] ?? 0;
    if (first < 65 || first > 90) return null;
    position += 8 + bytes.readUInt32BE(at + 4);
  }
  return position === end ? listing : null;
}
