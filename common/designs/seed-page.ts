const MARK = "<p>Design output goes here.</p>";

/** Stands where a design will be, until an agent has made one. */
export const SEED_PAGE = `<!doctype html><html><head><meta charset="utf-8"><title>Vediza DAV</title></head><body>${MARK}</body></html>\n`;

export function isSeedPage(html: string): boolean {
  return html.includes(MARK);
}
