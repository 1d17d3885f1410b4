const SIGNATURE = "DIRC";
const HEADER_BYTES = 12;
const HASH_BYTES = 20;
const MODE_AT = 24;
const HASH_AT = 40;
const FLAGS_AT = HASH_AT + HASH_BYTES;
const EXTENDED = 0x4000;
/** A name that is longer has this length noted. */
const LONG_NAME = 0xfff;
const GITLINK = 0o160000;

/**
 * The part of `git ls-files -s -z` that tells about submodules and about the files at `paths`, from the index itself:
 * an agent's every commit changes it, and git takes longer to start than this to read. Null where only git can tell,
 * as for an index that is split, sparse, compressed or has other hashes.
 */
export function listFromIndex(index: Buffer, paths: readonly string[]): string | null {
  const version = index.length > HEADER_BYTES + HASH_BYTES ? index.readUInt32BE(4) : 0;
  if (index.toString("latin1", 0, 4) !== SIGNATURE || (version !== 2 && version !== 3)) return null;

  const end = index.length - HASH_BYTES;
  const names = new Set(paths.map((path) => Buffer.from(path).toString("latin1")));
  let listing = "";
  let at = HEADER_BYTES;
  for (let left = index.readUInt32BE(8); left > 0; left--) {
    if (at + FLAGS_AT + 4 > end) return null;
    const flags = index.readUInt16BE(at + FLAGS_AT);
    const nameAt = at + FLAGS_AT + (flags & EXTENDED ? 4 : 2);
    const noted = flags & LONG_NAME;
    const nameEnd = noted < LONG_NAME ? nameAt + noted : index.indexOf(0, nameAt);
    if (nameEnd >= end || index[nameEnd] !== 0) return null;
    const mode = index.readUInt32BE(at + MODE_AT);
    if (mode === GITLINK || (names.size > 0 && names.has(index.toString("latin1", nameAt, nameEnd)))) {
      const hash = index.toString("hex", at + HASH_AT, at + FLAGS_AT);
      const name = index.toString("utf8", nameAt, nameEnd);
      listing += `${mode.toString(8)} ${hash} ${(flags >> 12) & 3}\t${name}\0`;
    }
    // Entries are filled up with one to eight zeros.
    at += (nameEnd - at + 8) & ~7;
  }
  return isRestUnderstood(index, at, end) ? listing : null;
}

/** Extensions that may be ignored begin with a capital letter. */
function isRestUnderstood(index: Buffer, start: number, end: number): boolean {
  let at = start;
  while (at + 8 <= end) {
    const first = index[at] ?? 0;
    if (first < 65 || first > 90) return false;
    at += 8 + index.readUInt32BE(at + 4);
  }
  return at === end;
}
