import { type IncomingMessage, get as plainGet } from "node:http";
import { get as secureGet } from "node:https";
import { assertNoPrivateAddress, hostOf, lookUpPublic } from "../../../lib/public-addresses.js";

const LIMIT_MS = 20_000;
/** The address may be anybody's, and what is read stays in memory until all are there. */
const MAX_BYTES = 25_000_000;
/** GitHub's pictures come by way of another host. */
const MAX_REDIRECTS = 5;

/**
 * A picture from the text of a task; null when it can't be had. Whoever wrote the text chose its address, so no request
 * goes to this computer or its network. Only the service that has the task may lie there: it may be the company's own.
 */
export async function downloadImage(address: string, taskUrl: string): Promise<Uint8Array | null> {
  const signal = AbortSignal.timeout(LIMIT_MS);
  const home = URL.canParse(taskUrl) ? new URL(taskUrl).origin : null;
  try {
    let url = new URL(address);
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
      const response = await ask(url, url.origin === home, signal);
      const { statusCode = 0, headers } = response;
      if (statusCode === 200 && /^image\//i.test(headers["content-type"] ?? "")) return await read(response);
      response.destroy();
      if (statusCode < 300 || statusCode > 399 || !headers.location) return null;
      url = new URL(headers.location, url);
    }
  } catch {
    // The text says more than this one picture.
  }
  return null;
}

function ask(url: URL, isAtHome: boolean, signal: AbortSignal): Promise<IncomingMessage> {
  if (!isAtHome) assertNoPrivateAddress(hostOf(url));
  const get = url.protocol === "https:" ? secureGet : plainGet;
  // Without an agent: a connection that somebody else has opened was not looked at.
  const options = { agent: false, signal, headers: { accept: "image/*", "user-agent": "Plenara" } };
  return new Promise((resolve, reject) => {
    get(url, isAtHome ? options : { ...options, lookup: lookUpPublic }, resolve).on("error", reject);
  });
}

/** Null for one that is empty or too large. */
async function read(response: IncomingMessage): Promise<Uint8Array | null> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  // Leaving the loop ends the transfer.
  for await (const chunk of response) {
    length += chunk.length;
    if (length > MAX_BYTES) return null;
    chunks.push(chunk);
  }
  return length > 0 ? Buffer.concat(chunks) : null;
}
