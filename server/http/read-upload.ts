import type { IncomingMessage, ServerResponse } from "node:http";
import { finished } from "node:stream";
import { MAX_UPLOAD_BYTES, tooLargeText } from "../../common/upload-limit.js";

/**
 * Returns the whole body. Null if it is too large. The caller must then call `refuseTooLarge`, which reads and drops
 * the remaining body.
 */
export async function readUpload(request: IncomingMessage): Promise<Buffer | null> {
  if (Number(request.headers["content-length"] ?? 0) > MAX_UPLOAD_BYTES) return null;
  const chunks: Buffer[] = [];
  let size = 0;
  // Leaving the loop must not close the connection, otherwise the client never gets the reason.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    size += chunk.length;
    if (size > MAX_UPLOAD_BYTES) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** Refuses an upload for which `readUpload` returned null. */
export function refuseTooLarge(request: IncomingMessage, response: ServerResponse, name: string): void {
  const size = Number(request.headers["content-length"] ?? 0);
  refuseUpload(request, response, 413, tooLargeText(name, size));
}

/**
 * Refuses an upload, whether or not all of it has arrived. Sends the response at once, but ends it only when the client
 * has finished sending. If we closed the connection earlier, the client would report a network error.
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
