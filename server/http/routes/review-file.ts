import type { OutgoingHttpHeaders } from "node:http";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { cloudFetch, withSilenceLimit } from "../../store/cloud/cloud-fetch.js";
import { type Answer, SANDBOXED, sendNotFound, sendText } from "../exchange.js";

const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

/** A browser has six connections to us: pictures that wait for a silent cloud would hold up every other call. */
const SILENCE_LIMIT_MS = 5_000;

/** A file that a client attached to a comment. It lies in the team cloud, which the page has no token for. */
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
  try {
    const base = cloud.workersUrl.replace(/\/+$/, "");
    const file = await withSilenceLimit(
      (signal) => cloudFetch(cloud, `${base}/api/review-files/${id}`, { signal }),
      SILENCE_LIMIT_MS,
    );
    if (!file.ok || !file.body) {
      await file.body?.cancel();
      if (file.status === 404) sendNotFound(response);
      else sendText(response, 502, "The file could not be fetched.");
      return;
    }
    response.writeHead(200, headersFrom(file.headers));
    await pipeline(Readable.from(file.body), response);
  } catch (error) {
    if (response.headersSent) throw error;
    response.writeHead(502).end();
  }
};

function headersFrom(upstream: Headers): OutgoingHttpHeaders {
  const headers: OutgoingHttpHeaders = { ...SANDBOXED, "cache-control": "private, no-store" };
  // The length of a compressed body is not that of what we pass on.
  const names = ["content-type", "content-disposition"];
  if (!upstream.has("content-encoding")) names.push("content-length");
  for (const name of names) {
    const value = upstream.get(name);
    if (value !== null) headers[name] = value;
  }
  return headers;
}
