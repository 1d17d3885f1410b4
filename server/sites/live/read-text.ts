import { Readable, type Transform } from "node:stream";
import { constants, createBrotliDecompress, createGunzip, createInflate } from "node:zlib";

/** Only this much of a longer page is read. */
export const MAX_BODY_BYTES = 5 * 1024 * 1024;

const UNPACKERS: Readonly<Record<string, () => Transform>> = {
  gzip: createGunzip,
  "x-gzip": createGunzip,
  deflate: createInflate,
  br: createBrotliDecompress,
};

/**
 * Returns the beginning of an answer's text. Decompresses it if necessary, because some hosts compress without being
 * asked, and others serve compressed files without saying so. Throws if that fails, because the text would otherwise
 * look like an empty page.
 */
export async function readText(body: Readable, contentEncoding = ""): Promise<string> {
  const packings = contentEncoding
    .toLowerCase()
    .split(",")
    .map((word) => word.trim())
    .filter((word) => word && word !== "identity");
  const unpackers = packings.reverse().map((packing) => {
    const open = Object.hasOwn(UNPACKERS, packing) ? UNPACKERS[packing] : undefined;
    if (!open) throw new Error(`the answer is packed as ${packing}`);
    return open();
  });
  const bytes = await readStart(body, unpackers);
  if (bytes[0] !== 0x1f || bytes[1] !== 0x8b) return bytes.toString("utf8");
  // If we only have the beginning of a large file, decompress it without expecting its end.
  const isCut = bytes.length === MAX_BODY_BYTES;
  const unpack = createGunzip(isCut ? { finishFlush: constants.Z_SYNC_FLUSH } : {});
  return (await readStart(Readable.from([bytes]), [unpack])).toString("utf8");
}

/** Returns the beginning of the unpacked body. Closes all streams afterwards, even if one of them fails. */
async function readStart(source: Readable, unpackers: readonly Transform[]): Promise<Buffer> {
  const chain = [source, ...unpackers];
  const last = unpackers.reduce<Readable>((from, to) => {
    from.once("error", (error) => to.destroy(error));
    return from.pipe(to);
  }, source);
  const pieces: Buffer[] = [];
  let length = 0;
  try {
    for await (const piece of last) {
      pieces.push(piece);
      length += piece.length;
      if (length >= MAX_BODY_BYTES) break;
    }
  } finally {
    for (const stream of chain) stream.on("error", () => undefined).destroy();
  }
  return Buffer.concat(pieces).subarray(0, MAX_BODY_BYTES);
}
