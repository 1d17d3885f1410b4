import { once } from "node:events";
import type { OutgoingHttpHeaders } from "node:http";
import { FILE } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { isRefusal } from "../../store/cloud/cloud-error.js";
import { type Answer, SANDBOXED, sendNotFound, sendText } from "../exchange.js";

const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

/**
 * How long to wait for the cloud's next data. Browsers open only six connections to the server, so pictures that wait
 * for an unresponsive cloud would block every other call.
 */
const SILENCE_LIMIT_MS = 5_000;

/** Sends a file that a client attached to a comment. The file is in the team cloud, for which the page has no token. */
export const answerReviewFile: Answer = async ({ query, response, site }) => {
  const id = query.get("id") ?? "";
  if (!UUID.test(id)) {
    sendNotFound(response);
    return;
  }
  const cloud = site.ctx.getCloudConfig();
  if (!cloud) {
    sendText(response, 503, "Cloud sync is not configured.");
    return;
  }
  const begin = (headers: Headers) => {
    if (!response.headersSent) response.writeHead(200, headersFrom(headers));
  };
  const gone = new AbortController();
  response.once("close", () => gone.abort());
  try {
    const { headers } = await askCloud(cloud, `/api/review-files/${id}`, FILE, {
      silenceMs: SILENCE_LIMIT_MS,
      signal: gone.signal,
      maxBytes: Number.POSITIVE_INFINITY,
      async take(piece, headers) {
        begin(headers);
        if (!response.write(piece)) await once(response, "drain", { signal: gone.signal });
      },
    });
    begin(headers);
    response.end();
  } catch (error) {
    // If a part of the file has been sent, close the connection. Otherwise the incomplete file would look complete.
    if (response.headersSent) response.destroy();
    else if (isRefusal(error, 404)) sendNotFound(response);
    else sendText(response, 502, "The file could not be fetched.");
  }
};

function headersFrom(upstream: Headers): OutgoingHttpHeaders {
  const headers: OutgoingHttpHeaders = { ...SANDBOXED, "cache-control": "private, no-store" };
  // Don't pass on the length of a compressed body, because the body arrives here uncompressed.
  const names = ["content-type", "content-disposition"];
  if (!upstream.has("content-encoding")) names.push("content-length");
  for (const name of names) {
    const value = upstream.get(name);
    if (value !== null) headers[name] = value;
  }
  return headers;
}
