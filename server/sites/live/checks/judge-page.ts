/*
 * Scans a page once for tags and once for `url(...)` in styles, and collects the http addresses
 * that it loads and its noindex marks. The first pass also records the gaps between the scanned
 * pieces as comments, which the second pass needs to skip matches inside them. Both loops pause
 * whenever their time slice is over.
 */
import { eachAttribute, NO_MARKUP, scanHtml } from "../../../../common/html/scan-html.js";
import { threadSlices } from "../../../agents/git/thread-time.js";
import type { FetchResult } from "../guarded-fetch.js";

export interface PageFaults {
  /** The addresses that the page loads over http, without duplicates. */
  insecure: string[];
  /** How the page tells search engines not to show it; null if it doesn't. */
  noindex: string | null;
}

const LOADING_TAGS = new Set("img script iframe source video audio embed track input".split(" "));
const LOADING_ATTRIBUTES = new Set(["src", "srcset", "poster"]);
const LOADING_LINKS = new Set("stylesheet icon preload modulepreload manifest".split(" "));
const ROBOTS = /^(?:robots|googlebot)$/i;
const INSECURE = /http:\/\/[^\s,"']*/i;
const STYLE_URL = /url\(\s*["']?(http:\/\/[^\s"')]*)/gi;

/**
 * Finds what a page loads over http, and whether it hides itself from search engines. Doesn't block the server, however
 * large or broken the page is.
 */
export async function judgePage({
  body,
  headers,
}: Pick<FetchResult, "body" | "headers">): Promise<PageFaults> {
  const slice = threadSlices();
  await slice.next();
  const loaded = new Set<string>();
  const linked = new Set<string>();
  const comments: [start: number, end: number][] = [];
  let isHidden = false;
  let at = 0;
  for (const piece of scanHtml(body, NO_MARKUP)) {
    if (slice.isOver()) await slice.next();
    if (piece.start > at) comments.push([at, piece.start]);
    at = piece.end;
    if (piece.kind === "text" || !mayMatter(piece.name)) continue;
    const values = new Map<string, string>();
    for (const { name, value } of eachAttribute(piece.attributes)) {
      if (slice.isOver()) await slice.next();
      // The first of several attributes with the same name counts, as in browsers.
      if (!values.has(name)) values.set(name, value);
    }
    const { name } = piece;
    if (name === "meta")
      isHidden ||=
        ROBOTS.test(values.get("name")?.trim() ?? "") && /noindex/i.test(values.get("content") ?? "");
    else if (name === "link") {
      const href = values.get("href")?.trim() ?? "";
      const kinds = (values.get("rel") ?? "").toLowerCase().split(/\s+/);
      if (/^http:\/\//i.test(href) && kinds.some((kind) => LOADING_LINKS.has(kind))) linked.add(href);
    } else
      for (const [attribute, value] of values) {
        const url = LOADING_ATTRIBUTES.has(attribute) && INSECURE.exec(value)?.[0];
        if (url) loaded.add(url);
      }
  }
  // Whatever follows the last piece counts as a comment too; the range is empty if nothing does.
  comments.push([at, body.length]);
  const styled = new Set<string>();
  let next = 0;
  for (const found of body.matchAll(STYLE_URL)) {
    if (slice.isOver()) await slice.next();
    // Matches and comments both come in ascending order, so `next` never goes back and the pass
    // stays linear. With a comment from 10 to 30, a match at 20 is skipped, and one at 35 moves on
    // to the next comment.
    while ((comments[next]?.[1] ?? body.length) <= found.index) next += 1;
    const isInComment = (comments[next]?.[0] ?? body.length) <= found.index;
    if (!isInComment && found[1]) styled.add(found[1]);
  }
  return {
    insecure: [...new Set([...loaded, ...linked, ...styled])],
    noindex: /noindex/i.test(String(headers["x-robots-tag"] ?? ""))
      ? "sends X-Robots-Tag: noindex"
      : isHidden
        ? "has a noindex robots meta tag"
        : null,
  };
}

/**
 * Spares other tags the reading of their attributes. A tag that isn't listed in `LOADING_TAGS` is
 * never searched for addresses.
 */
const mayMatter = (name: string) => name === "meta" || name === "link" || LOADING_TAGS.has(name);
