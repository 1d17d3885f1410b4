import { type IncomingMessage, get as plainGet } from "node:http";
import { get as secureGet } from "node:https";
import { assertNoPrivateAddress, hostOf, lookUpPublic } from "../../../lib/public-addresses.js";

const LIMIT_MS = 20_000;
/**
 * Limits the size of an image, because its address can lead to any server, and all images stay in memory until the last
 * one is downloaded.
 */
const MAX_BYTES = 25_000_000;
/** Some redirects must be followed, because GitHub redirects requests for images to another server. */
const MAX_REDIRECTS = 5;

/**
 * Downloads an image from a task's text. Null if that isn't possible. The author of the text chose the address, so no
 * request may go to this computer or its network. The only exception is the service that has the task, because it may
 * be in the company's network.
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
    // The text is still useful without this image.
  }
  return null;
}

function ask(url: URL, isAtHome: boolean, signal: AbortSignal): Promise<IncomingMessage> {
  if (!isAtHome) assertNoPrivateAddress(hostOf(url));
  const get = url.protocol === "https:" ? secureGet : plainGet;
  // Don't reuse a connection of another request, because its address wasn't checked here.
  const options = { agent: false, signal, headers: { accept: "image/*", "user-agent": "Plenara" } };
  return new Promise((resolve, reject) => {
    get(url, isAtHome ? options : { ...options, lookup: lookUpPublic }, resolve).on("error", reject);
  });
}

/** Returns the downloaded image. Null if it's empty or too large. */
async function read(response: IncomingMessage): Promise<Uint8Array | null> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  // If the image is too large, leaving the loop also stops the transfer.
  for await (const chunk of response) {
    length += chunk.length;
    if (length > MAX_BYTES) return null;
    chunks.push(chunk);
  }
  return length > 0 ? Buffer.concat(chunks) : null;
}
