import { decodeReferences } from "./references.js";
import { attributeOf, scanHtml } from "./scan-html.js";

export interface PageLinks {
  /** The pages that a page links to. */
  pages: string[];
  /** Everything else that the page loads or links to. */
  assets: string[];
}

const ATTRIBUTES = /(?:^|[\s"'<])(?:href|src)\s*=\s*(?:"([^"]*)"|'([^']*)')/gi;
const SOURCE_SETS = /(?:^|[\s"'<])srcset\s*=\s*(?:"([^"]*)"|'([^']*)')/gi;
const STYLE_URLS =
  /url\(\s*(?:"([^"\n]*)"|'([^'\n]*)'|([^\s"'()]+))\s*\)|@import\s+(?:"([^"\n]*)"|'([^'\n]*)')/gi;

/** Resolves a reference and removes its fragment. Null if it leads to another origin. */
export function sameOriginUrl(reference: string, base: string): string | null {
  try {
    const url = new URL(reference, base);
    if (url.origin === "null" || url.origin !== new URL(base).origin) return null;
    url.hash = "";
    return url.href;
  } catch {
    return null;
  }
}

/** Returns the absolute addresses of everything on the same origin that a page links to or loads. */
export function findPageLinks(html: string, base: string): PageLinks {
  const pages = new Set<string>();
  for (const piece of scanHtml(html)) {
    if (piece.kind !== "tag" || piece.name !== "a" || piece.isClosing) continue;
    const url = sameOriginUrl(decodeReferences(attributeOf(piece.attributes, "href") ?? ""), base);
    if (url && isPage(new URL(url).pathname)) pages.add(url);
  }
  const references = [
    ...valuesOf(html, ATTRIBUTES),
    ...valuesOf(html, SOURCE_SETS).flatMap((set) =>
      set.split(",").map((entry) => entry.trim().split(/\s/, 1)[0] ?? ""),
    ),
  ].map(decodeReferences);
  const assets = new Set([...resolved(references, base), ...findStyleLinks(html, base)]);
  return { pages: [...pages], assets: [...assets].filter((url) => !pages.has(url)) };
}

export function findStyleLinks(css: string, base: string): string[] {
  return resolved(valuesOf(css, STYLE_URLS), base);
}

function isPage(path: string): boolean {
  return path.endsWith("/") || /\.html?$/i.test(path) || !path.slice(path.lastIndexOf("/")).includes(".");
}

function valuesOf(text: string, pattern: RegExp): string[] {
  return Array.from(
    text.matchAll(pattern),
    (found) => found.slice(1).find((value) => value !== undefined) ?? "",
  );
}

function resolved(references: readonly string[], base: string): string[] {
  const urls = references
    .filter((reference) => reference.trim())
    .map((reference) => sameOriginUrl(reference, base));
  return [...new Set(urls.filter((url) => url !== null))];
}
