import type { IncomingMessage, ServerResponse } from "node:http";
import { finished } from "node:stream";

/** The same limit as that of the stores. */
export const MAX_UPLOAD_BYTES = 50 * 1024 * 1024;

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
