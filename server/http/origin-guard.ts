import type { IncomingMessage } from "node:http";

const LOOPBACK_NAMES = new Set(["127.0.0.1", "localhost", "::1", "[::1]"]);

/**
 * Checks whether a request may be answered at all. Any website can send requests to this port, and procedures can run
 * programs. So only the page itself, links to it and this machine's programs get through. For a WebSocket, Chromium
 * sends no `Sec-Fetch` headers, so only `Host` and `Origin` are checked.
 */
export function isSameOriginRequest({ headers }: IncomingMessage): boolean {
  const name = hostName(headers.host);
  if (name === null || !LOOPBACK_NAMES.has(name)) return false;
  if (headers.origin !== undefined && headers.origin.toLowerCase() !== originOf(headers.host)) return false;
  const site = headers["sec-fetch-site"];
  if (site === undefined || site === "same-origin" || site === "none") return true;
  return headers["sec-fetch-mode"] === "navigate" && headers["sec-fetch-dest"] === "document";
}

/** Checks whether a page of this machine loads another one in a frame, as our page does with previews. */
export function isSameSiteFrame(request: IncomingMessage): boolean {
  const { "sec-fetch-site": site, "sec-fetch-mode": mode, "sec-fetch-dest": dest, ...rest } = request.headers;
  const name = hostName(rest.host);
  if (name === null || !LOOPBACK_NAMES.has(name) || rest.origin !== undefined) return false;
  return site === "same-site" && mode === "navigate" && (dest === "iframe" || dest === "frame");
}

/** Returns the host without its port, in lower case. Null if it is missing or malformed. */
export function hostName(host: string | undefined): string | null {
  const text = host?.trim().toLowerCase();
  if (!text) return null;
  if (text.startsWith("[")) {
    const end = text.indexOf("]");
    return end < 0 ? null : text.slice(0, end + 1);
  }
  const [name = "", ...more] = text.split(":");
  return more.length > 1 ? text : name;
}

function originOf(host: string | undefined): string {
  return `http://${host?.trim().toLowerCase()}`;
}
