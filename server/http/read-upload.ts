import type { IncomingMessage, ServerResponse } from "node:http";
import { finished } from "node:stream";
import { MAX_UPLOAD_BYTES, tooLargeText } from "../../common/upload-limit.js";

/** The whole body, or null when it is larger than an upload may be. The rest is still to be read then. */
export async function readUpload(request: IncomingMessage): Promise<Buffer | null> {
  if (Number(request.headers["content-length"] ?? 0) > MAX_UPLOAD_BYTES) return null;
  const chunks: Buffer[] = [];
  let size = 0;
  // Leaving the loop must not close the connection: the sender is to hear why.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    size += chunk.length;
    if (size > MAX_UPLOAD_BYTES) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** Refuses an upload that `readUpload` has not taken. */
export function refuseTooLarge(request: IncomingMessage, response: ServerResponse, name: string): void {
  const size = Number(request.headers["content-length"] ?? 0);
  refuseUpload(request, response, 413, tooLargeText(name, size));
}

/**
 * Refuses an upload, whether or not all of it has come. The answer is sent at once and ends when the sender is
 * through: to a client that still sends, a connection closed by us looks like a fault of the network.
 */
export function refuseUpload(
  request: IncomingMessage,
  response: ServerResponse,
  status: number,
  error: string,
): void {
  const body = JSON.stringify({ error });
  response.writeHead(status, {
    "content-type": "application/json",
    "content-length": Buffer.byteLength(body),
  });
  response.write(body);
  finished(request, { writable: false }, () => response.end());
  request.resume();
}
