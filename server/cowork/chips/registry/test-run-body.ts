import { setImmediate as nextTurn } from "node:timers/promises";

export interface TestRunFile {
  path: string;
  contentType: string;
  bytes: Uint8Array;
}

/** What a test of a chip was asked, said and made, for the reviewer. */
export interface TestRun {
  request: string;
  summary: string;
  files: readonly TestRunFile[];
}

/** Three bytes become four characters, so that pieces of this length fit together. */
const PIECE_BYTES = 3 * 256 * 1024;

/**
 * A test run as JSON, with its files in Base64. Made in one go, a text of this length would hold up every terminal; as
 * a `Blob` it can also be sent again.
 */
export async function testRunBody({ request, summary, files }: TestRun): Promise<Blob> {
  const parts: (string | Blob)[] = [
    `{"request":${JSON.stringify(request)},"summary":${JSON.stringify(summary)},"files":[`,
  ];
  for (const [index, { path, contentType, bytes }] of files.entries()) {
    const name = JSON.stringify({ path, contentType }).slice(0, -1);
    parts.push(`${index > 0 ? "," : ""}${name},"base64":"`);
    const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
    for (let at = 0; at < buffer.length; at += PIECE_BYTES) {
      // A blob of blobs copies nothing when it is made.
      parts.push(new Blob([Buffer.from(buffer.toString("base64", at, at + PIECE_BYTES), "latin1")]));
      await nextTurn();
    }
    parts.push('"}');
  }
  return new Blob([...parts, "]}"], { type: "application/json" });
}
