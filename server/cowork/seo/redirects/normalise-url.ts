import { withoutEnd } from "../../../../common/without-end.js";

/** Stands for a missing host. Domains with this ending never exist. */
const NOWHERE = "https://site.invalid";

const TRACKING_PREFIXES = ["utm_", "_hs"];
const TRACKING_KEYS = ["gclid", "fbclid", "msclkid", "ref", "source"];

function isTracking(key: string): boolean {
  return (
    TRACKING_PREFIXES.some((prefix) => key.startsWith(prefix)) ||
    TRACKING_KEYS.includes(key) ||
    /^mc_[ce]id$/i.test(key)
  );
}

function parse(text: string, base = NOWHERE): URL | null {
  const address = text.trim();
  if (address === "" || /\s/.test(address) || !URL.canParse(address, base)) return null;
  const url = new URL(address, base);
  return url.protocol === "https:" || url.protocol === "http:" ? url : null;
}

/** Adds a missing scheme, because users type "shop.example". */
export function siteAddress(typed: string | undefined): string | undefined {
  const address = typed?.trim();
  if (!address) return undefined;
  return /^[a-z][a-z0-9+.-]*:\/\//i.test(address) ? address : `https://${address}`;
}

/** Matches a host without a scheme. A name that ends like a file, such as "help.html", is a page instead. */
const BARE_HOST =
  /^(?:[^\s./:?#,]+\.)+(?!(?:php|html?|aspx?|jsp|pdf|jpe?g|png|gif|webp|xml|txt|docx?)(?:[/?#]|$))[a-z][a-z0-9-]+(?::\d+)?(\/|$)/i;

/** Adds a missing scheme to addresses like "shop.example/help". Otherwise they would count as pages of the site. */
export function withScheme(address: string, { mayBeHostAlone = true } = {}): string {
  const host = BARE_HOST.exec(address);
  return host && (mayBeHostAlone || host[1]) ? `https://${address}` : address;
}

/** Reads a destination that the user typed. "help" becomes "/help". Null if it isn't a page. */
export function typedDestination(typed: string): string | null {
  if (typed === "") return "";
  const address = withScheme(typed);
  const isWhole = /^(?:\/|https?:\/\/)/i.test(address);
  if (!parse(address) || (!isWhole && /^(?:[?#.]|[^/]*:)/.test(address))) return null;
  return isWhole ? address : `/${address}`;
}

/** Returns the page of an address, so that two spellings of the same page are equal. Empty if there is none. */
export function normaliseRedirectUrl(text: string, siteUrl?: string): string {
  const url = parse(text, URL.canParse(siteUrl ?? "") ? siteUrl : undefined);
  return url ? pageOf(url) : "";
}

/** "%c3%bc" and "%C3%BC" are the same letter, so write all such codes in upper case. */
const pathOf = ({ pathname }: URL) =>
  withoutEnd(
    pathname.replace(/%[0-9a-f]{2}/g, (byte) => byte.toUpperCase()),
    "/",
  ) || "/";

function pageOf(url: URL): string {
  const { searchParams, search } = url;
  const path = pathOf(url);
  if (search === "") return path;
  const kept = [...searchParams].filter(([key]) => !isTracking(key));
  if (kept.length === 0) return path;
  const query = kept.sort(([a], [b]) => a.localeCompare(b)).map(([key, value]) => `${key}=${value}`);
  return `${path}?${query.join("&")}`;
}

const withoutWww = (host: string) => host.replace(/^www\./, "");

/** Returns the host of an address without "www.". Null for a path. */
export function hostOf(text: string): string | null {
  const url = parse(text);
  return url && url.origin !== NOWHERE ? withoutWww(url.host) : null;
}

/**
 * Returns a page of the site as a path. Other pages keep their host, otherwise a move to a new domain would look like
 * loops.
 */
export function normaliseDestination(text: string, siteHost: string | null): string {
  const url = parse(text);
  return url ? siteOf(url, siteHost) + pageOf(url) : "";
}

/**
 * Returns an address with its complete query and anchor, because visitors notice them and statistics count them. Only
 * drops the site's own host and a final slash.
 */
export function exactDestination(text: string, siteHost: string | null): string {
  const url = parse(text);
  if (!url) return text.trim();
  return siteOf(url, siteHost) + pathOf(url) + url.search + url.hash;
}

const siteOf = ({ origin, host }: URL, siteHost: string | null) =>
  origin === NOWHERE || withoutWww(host) === siteHost ? "" : origin;
