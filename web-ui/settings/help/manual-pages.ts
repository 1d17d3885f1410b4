import { parseDocsIndex } from "./parse-docs-index.js";

const PAGE = /\/docs\/user\/(guides\/)?(?:\d+-)?([^/]+)\.md$/;

/** A build plugin that parses each page of the manual. The build fails if a section has no id. */
export function manualPages() {
  return {
    name: "manual-pages",
    enforce: "pre" as const,
    transform(text: string, file: string) {
      const [, guides, page] = PAGE.exec(file.replaceAll("\\", "/")) ?? [];
      if (!page) return undefined;
      const record = parseDocsIndex(page, text, guides ? "guide" : "screen");
      return { code: `export default ${JSON.stringify(record)};`, map: null, moduleType: "js" as const };
    },
  };
}
