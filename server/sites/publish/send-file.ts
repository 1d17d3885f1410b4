import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { request as requestPlain } from "node:http";
import { request as requestSecure } from "node:https";
import { text } from "node:stream/consumers";

const PIECE_BYTES = 256 * 1024;

/**
 * Returns a `fetch` that streams a file as its body. The built-in one reads such small pieces that six videos in
 * parallel block the terminals, and it takes twice as long.
 */
export function sendFile(file: string): typeof fetch {
  return async (input, { method, headers, signal } = {}) => {
    const { size } = await stat(file);
    const url = new URL(input instanceof Request ? input.url : input);
    const start = url.protocol === "https:" ? requestSecure : requestPlain;
    const sent = { ...Object.fromEntries(new Headers(headers)), "content-length": String(size) };
    return new Promise<Response>((resolve, reject) => {
      const request = start(url, { method, headers: sent, ...(signal && { signal }) });
      // If the file grows meanwhile, send only the announced length.
      const source = createReadStream(file, { highWaterMark: PIECE_BYTES, end: Math.max(0, size - 1) });
      const fail = (error: Error) => {
        source.destroy();
        request.destroy();
        reject(error);
      };
      source.on("error", fail);
      source.on("end", () => {
        if (source.bytesRead < size) fail(new Error("The file changed while it was being sent."));
      });
      request.on("error", fail);
      request.on("response", (response) => {
        text(response).then((body) => {
          resolve(new Response(body || null, { status: response.statusCode ?? 502 }));
          // Stop sending, because a server that has already answered doesn't need the rest of the file.
          if (!request.writableFinished) request.destroy();
          source.destroy();
        }, fail);
      });
      source.pipe(request);
    });
  };
}
