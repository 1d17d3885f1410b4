import { withoutEnd } from "../../../../common/without-end.js";

/** No resolver knows a host with this ending. */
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

/** People type the site as "shop.example". */
export function siteAddress(typed: string | undefined): string | undefined {
  const address = typed?.trim();
  if (!address) return undefined;
  return /^[a-z][a-z0-9+.-]*:\/\//i.test(address) ? address : `https://${address}`;
}

/** A host without its scheme. What ends like a file is the name of a page. */
const BARE_HOST =
  /^(?:[^\s./:?#,]+\.)+(?!(?:php|html?|aspx?|jsp|pdf|jpe?g|png|gif|webp|xml|txt|docx?)(?:[/?#]|$))[a-z][a-z0-9-]+(?::\d+)?(\/|$)/i;

/** Lists and people write "shop.example/help", which would else be a page of that name. */
export function withScheme(address: string, { mayBeHostAlone = true } = {}): string {
  const host = BARE_HOST.exec(address);
  return host && (mayBeHostAlone || host[1]) ? `https://${address}` : address;
}

/** What somebody types as a page: "help" leads to /help from everywhere. Null for what is no page. */
export function typedDestination(typed: string): string | null {
  if (typed === "") return "";
  const address = withScheme(typed);
  const isWhole = /^(?:\/|https?:\/\/)/i.test(address);
  if (!parse(address) || (!isWhole && /^(?:[?#.]|[^/]*:)/.test(address))) return null;
  return isWhole ? address : `/${address}`;
}

/** The page behind an address, written so that two ways to name it compare equal; empty where there is none. */
export function normaliseRedirectUrl(text: string, siteUrl?: string): string {
  const url = parse(text, URL.canParse(siteUrl ?? "") ? siteUrl : undefined);
  return url ? pageOf(url) : "";
}

/** "%c3%bc" and "%C3%BC" are one letter, and each program writes it in its own way. */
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

/** The host that an address names, "www." aside; null for a path. */
export function hostOf(text: string): string | null {
  const url = parse(text);
  return url && url.origin !== NOWHERE ? withoutWww(url.host) : null;
}

/** Pages of the site are paths; pages elsewhere keep their host, or a move to a new domain would read as loops. */
export function normaliseDestination(text: string, siteHost: string | null): string {
  const url = parse(text);
  return url ? siteOf(url, siteHost) + pageOf(url) : "";
}

/** What visitors get to see, and what is counted for them: all of an address but the site's own host and a last slash. */
export function exactDestination(text: string, siteHost: string | null): string {
  const url = parse(text);
  if (!url) return text.trim();
  return siteOf(url, siteHost) + pathOf(url) + url.search + url.hash;
}

const siteOf = ({ origin, host }: URL, siteHost: string | null) =>
  origin === NOWHERE || withoutWww(host) === siteHost ? "" : origin;
