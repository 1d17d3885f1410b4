import type { DocKind, DocPage, DocSection } from "./parse-docs-index.js";

const files = import.meta.glob<DocPage>("../../../docs/user/**/*.md", { eager: true, import: "default" });

const pagesOf = (wanted: DocKind) =>
  Object.entries(files)
    .filter(([, { kind }]) => kind === wanted)
    .sort(([a], [b]) => a.localeCompare(b, "en", { numeric: true }))
    .map(([, page]) => page);

/** The whole manual: first the guides in their order, then a page for each screen. */
export const docPages: readonly DocPage[] = [...pagesOf("guide"), ...pagesOf("screen")];

export const docGroups = [
  { label: "Guides", pages: pagesOf("guide") },
  { label: "Screens", pages: pagesOf("screen") },
].filter(({ pages }) => pages.length > 0);

export interface DocLocation {
  page: string;
  /** The id of the page's section. Empty for the page's top. */
  section: string;
}

/** Reads a reference such as "home" or "home#filters". If the page is unknown, returns the first guide. */
export function locationOfRef(ref = ""): DocLocation {
  const [page = "", section = ""] = ref.split("#");
  const known = docPages.some((doc) => doc.page === page);
  return { page: known ? page : (docPages[0]?.page ?? ""), section };
}

/** Returns the text that help mode shows for a reference. Null if the manual has none. */
export function resolveHelpRef(ref: string): { doc: DocPage; section: DocSection } | null {
  const [page, id] = ref.split("#");
  const doc = docPages.find((other) => other.page === page);
  if (!doc) return null;
  if (id === undefined) {
    return doc.intro ? { doc, section: { id: "", heading: doc.title, body: doc.intro } } : null;
  }
  const section = doc.sections.find((other) => other.id === id);
  return section ? { doc, section } : null;
}

/** Reads a link within the manual, such as "#home" or "#home/filters". Null for any other link. */
export function parseDocLink(href: string): DocLocation | null {
  const [, page, section = ""] = /^#([a-z0-9-]+)(?:\/([a-z0-9-]+))?$/.exec(href) ?? [];
  return page === undefined ? null : { page, section };
}
