/*
 * Collects the page addresses of a site from the first known sitemap path that returns 200. If
 * that file is an index, its child sitemaps are fetched in parallel and searched for pages, but
 * not for further children. Addresses are sorted into those of the site and those of other sites,
 * and failed reads are recorded along the way. The parsing and sorting loops pause when their time
 * slice is over.
 */
import { decodeReferences } from "../../../common/html/references.js";
import { scanHtml } from "../../../common/html/scan-html.js";
import { threadSlices } from "../../agents/git/thread-time.js";
import { mapInParallel } from "../../store/trust/map-in-parallel.js";
import { describeFetch, FETCHES_AT_ONCE, type FetchResult, type LiveNet } from "./guarded-fetch.js";
import { fetchOnSite, type SiteScope } from "./site-scope.js";

export const SITEMAP_PATHS = ["/sitemap_index.xml", "/sitemap.xml", "/wp-sitemap.xml"];
const MAX_CHILDREN = 50;

export interface SitemapRead {
  /** The address of the sitemap that was read; null if there is none. */
  source: string | null;
  /** The site's pages, without duplicates. */
  urls: string[];
  /** A line for each sitemap that couldn't be read. */
  tried: string[];
  /** Addresses in the sitemaps that belong to other sites. */
  offSite: string[];
  /** How many further sitemaps weren't read, because there are too many. */
  unreadChildren: number;
}

export async function readSitemaps(net: LiveNet, scope: SiteScope): Promise<SitemapRead> {
  const tried: string[] = [];
  // Serves both the main sitemaps and their children, so `tried` can have entries even when a
  // source was found.
  const read = async (url: string): Promise<FetchResult | null> => {
    const answer = await fetchOnSite(net, scope, url, { body: true });
    if (answer.status === 200) return answer;
    tried.push(`${url} ${describeFetch(answer)}`);
    return null;
  };
  for (const path of SITEMAP_PATHS) {
    const source = `${scope.origin}${path}`;
    const answer = await read(source);
    // The first 200 ends the search, even if that file lists no pages. The later paths are then
    // not tried.
    if (!answer) continue;
    const children = new Set<string>();
    const urls = new Set<string>();
    const offSite = new Set<string>();
    const slice = threadSlices();
    // Child sitemaps on other sites land in `offSite` as well, so they are reported but never
    // fetched.
    const take = async (found: readonly string[], own: Set<string>) => {
      for (const url of found) {
        if (slice.isOver()) await slice.next();
        (scope.onSite(url) ? own : offSite).add(url);
      }
    };
    await take(await xmlLocs(answer.body, "sitemap"), children);
    // Page entries are read from the file itself only if it names no child sitemap on this site.
    if (children.size === 0) await take(await xmlLocs(answer.body, "url"), urls);
    const pages = await mapInParallel([...children].slice(0, MAX_CHILDREN), FETCHES_AT_ONCE, async (url) => {
      const child = await read(url);
      return child ? xmlLocs(child.body, "url") : [];
    });
    for (const found of pages) await take(found, urls);
    // An index with 62 children on this site gives 12 here; one with 50 or fewer gives 0.
    const unreadChildren = Math.max(0, children.size - MAX_CHILDREN);
    return { source, urls: [...urls], tried, offSite: [...offSite], unreadChildren };
  }
  return { source: null, urls: [], tried, offSite: [], unreadChildren: 0 };
}

const CDATA = /^<!\[CDATA\[([\s\S]*)\]\]>$/;

/** Returns the address in each `sitemap` or `url` element. */
export async function xmlLocs(xml: string, tag: "sitemap" | "url"): Promise<string[]> {
  const slice = threadSlices();
  await slice.next();
  const found: string[] = [];
  // `isWanted` says that an element of the wanted kind has opened and its address is still to
  // come. `from` is where the text of that address begins, or null outside of it.
  let isWanted = false;
  let from: number | null = null;
  for (const piece of scanHtml(xml, [])) {
    if (slice.isOver()) await slice.next();
    if (piece.kind !== "tag") continue;
    const { name, isClosing, start, end } = piece;
    // XML names are case-sensitive, so the source itself must have the tag in lower case right
    // after the bracket.
    if (name === tag && !isClosing) isWanted = xml.startsWith(tag, start + 1);
    else if (name !== "loc") continue;
    else if (!isClosing && isWanted) from = end;
    else if (isClosing && from !== null) {
      // The text is trimmed, and a CDATA wrapper around it is removed if there is one.
      const text = xml.slice(from, start).trim();
      found.push(decodeReferences(CDATA.exec(text)?.[1]?.trim() ?? text));
      from = null;
      // Only the first address of an element counts. Further ones are ignored until the next
      // wanted element opens.
      isWanted = false;
    }
  }
  return found;
}
