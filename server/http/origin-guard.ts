import type { IncomingMessage } from "node:http";

const LOOPBACK_NAMES = new Set(["127.0.0.1", "localhost", "::1", "[::1]"]);

/**
 * Whether a request may be answered at all. Any website can send requests to this port, and procedures run
 * programs: only the page itself, links to it and the programs of this machine pass. With a WebSocket, Chromium
 * sends no `Sec-Fetch` headers, so `Host` and `Origin` have to do there.
 */
export function isSameOriginRequest({ headers }: IncomingMessage): boolean {
  const name = hostName(headers.host);
  if (name === null || !LOOPBACK_NAMES.has(name)) return false;
  if (headers.origin !== undefined && headers.origin.toLowerCase() !== originOf(headers.host)) return false;
  const site = headers["sec-fetch-site"];
  if (site === undefined || site === "same-origin" || site === "none") return true;
  return headers["sec-fetch-mode"] === "navigate" && headers["sec-fetch-dest"] === "document";
}

/** A page of this machine that shows another in a frame: what the page does with previews. */
export function isSameSiteFrame(request: IncomingMessage): boolean {
  const { "sec-fetch-site": site, "sec-fetch-mode": mode, "sec-fetch-dest": dest, ...rest } = request.headers;
  const name = hostName(rest.host);
  if (name === null || !LOOPBACK_NAMES.has(name) || rest.origin !== undefined) return false;
  return site === "same-site" && mode === "navigate" && (dest === "iframe" || dest === "frame");
}

/** The host without its port, in lower case; null when there is none or it can't be told. */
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
