const MARK = "<p>Design output goes here.</p>";

/** The page of a design until an agent has created one. */
export const SEED_PAGE = `<!doctype html><html><head><meta charset="utf-8"><title>Vediza DAV</title></head><body>${MARK}</body></html>\n`;

export function isSeedPage(html: string): boolean {
  return html.includes(MARK);
}
