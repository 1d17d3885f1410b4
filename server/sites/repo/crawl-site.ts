import { mkdir, open, readFile, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { findPageLinks, findStyleLinks } from "../../../common/html/page-links.js";
import { fetchOutside } from "../../lib/outside-fetch.js";

export interface CrawlOptions {
  maxPages?: number;
  maxBytes?: number;
  /** How long to wait while the site sends nothing. */
  timeoutMs?: number;
}

export interface Crawl {
  pages: number;
  assets: number;
  bytes: number;
  /** Whether something is missing, because a limit was reached or an existing file could not be downloaded. */
  truncated: boolean;
}

interface Saved {
  path: string;
  url: string;
  type: string;
}

/** Downloads a published version into a folder, page by page. */
export async function crawlPublishedSite(
  start: string,
  folder: string,
  { maxPages = 50, maxBytes = 40 * 1024 * 1024, timeoutMs = 15_000 }: CrawlOptions = {},
): Promise<Crawl> {
  const top = topOf(start);
  const crawl: Crawl = { pages: 0, assets: 0, bytes: 0, truncated: false };
  const seenPages = new Set([top]);
  const seenAssets = new Set<string>();

  async function fetchAsset(url: string): Promise<void> {
    if (seenAssets.has(url) || !url.startsWith(top)) return;
    seenAssets.add(url);
    const saved = await save(url);
    if (!saved) return;
    crawl.assets += 1;
    if (!/\.css(?:$|\?)/i.test(url) && !saved.type.includes("css")) return;
    for (const link of findStyleLinks(await readFile(saved.path, "utf8"), saved.url)) await fetchAsset(link);
  }

  async function save(url: string): Promise<Saved | null> {
    const below = mirrorPath(url, top);
    if (below === null) return null;
    if (crawl.bytes >= maxBytes) {
      crawl.truncated = true;
      return null;
    }
    try {
      const saved = await download(url, join(folder, below), { timeoutMs, maxBytes: maxBytes - crawl.bytes });
      if (saved) crawl.bytes += saved.bytes;
      return saved;
    } catch {
      crawl.truncated = true;
      return null;
    }
  }

  // This loop also visits the pages that are added to `seenPages` on the way.
  for (const page of seenPages) {
    if (crawl.pages >= maxPages || crawl.bytes >= maxBytes) {
      crawl.truncated = true;
      break;
    }
    const saved = await save(page);
    if (!saved) continue;
    crawl.pages += 1;
    const links = findPageLinks(await readFile(saved.path, "utf8"), saved.url);
    for (const asset of links.assets) await fetchAsset(asset);
    for (const link of links.pages) if (link.startsWith(top)) seenPages.add(link);
  }
  return crawl;
}

/**
 * Returns the address with which all files of this version start. The crawl must not leave it, because the host has the
 * versions of all clients.
 */
function topOf(start: string): string {
  const url = new URL(start);
  url.hash = "";
  url.search = "";
  if (/\.html?$/i.test(url.pathname)) url.pathname = url.pathname.slice(0, url.pathname.lastIndexOf("/") + 1);
  else if (!url.pathname.endsWith("/")) url.pathname += "/";
  return url.href;
}

/**
 * Returns the path of the file that was published at this address. Null if it is from another version, or isn't safe as
 * a path.
 */
export function mirrorPath(url: string, top: string): string | null {
  if (!url.startsWith(top)) return null;
  const path = new URL(url).pathname.slice(new URL(top).pathname.length);
  let name: string;
  try {
    name = decodeURIComponent(path);
  } catch {
    return null;
  }
  if (name === "" || name.endsWith("/")) name += "index.html";
  else if (!/\.[^/.]+$/.test(name)) name += "/index.html";
  const isSafe =
    !/[\\\0]/.test(name) && name.split("/").every((part) => part && part !== "." && part !== "..");
  return isSafe ? name : null;
}

/**
 * Downloads a file to `path`. Returns null if the host refuses it, for example because it doesn't exist. Throws if the
 * host has an error or doesn't answer.
 */
async function download(
  url: string,
  path: string,
  { timeoutMs, maxBytes }: { timeoutMs: number; maxBytes: number },
): Promise<(Saved & { bytes: number }) | null> {
  await mkdir(dirname(path), { recursive: true });
  const file = await open(path, "w");
  let bytes = 0;
  let isWhole = false;
  try {
    const take = async (piece: Uint8Array) => {
      bytes += piece.length;
      await file.appendFile(piece);
    };
    const options = { service: "the published design", silenceMs: timeoutMs, maxBytes, take };
    const { ok, status, headers } = await fetchOutside(url, {}, options);
    if (status >= 500) throw new Error(`HTTP ${status}`);
    isWhole = ok;
    return ok ? { path, url, type: headers.get("content-type") ?? "", bytes } : null;
  } finally {
    await file.close();
    if (!isWhole) await rm(path, { force: true });
  }
}
