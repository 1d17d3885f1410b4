import { setImmediate as nextTurn } from "node:timers/promises";

export interface TestRunFile {
  path: string;
  contentType: string;
  bytes: Uint8Array;
}

/** The request, the summary and the files of a chip's test run, for the reviewer. */
export interface TestRun {
  request: string;
  summary: string;
  files: readonly TestRunFile[];
}

/**
 * A multiple of three bytes, because Base64 turns three bytes into four characters. The encoded pieces can then simply
 * be joined.
 */
const PIECE_BYTES = 3 * 256 * 1024;

/**
 * Writes a test run as JSON, with its files in Base64. It works in pieces, because encoding everything at once would
 * hold up every terminal. Returns a `Blob`, because a request can send that again if necessary.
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
      // Make each piece a blob of its own, because the final blob then needn't copy it.
      parts.push(new Blob([Buffer.from(buffer.toString("base64", at, at + PIECE_BYTES), "latin1")]));
      await nextTurn();
    }
    parts.push('"}');
  }
  return new Blob([...parts, "]}"], { type: "application/json" });
}
