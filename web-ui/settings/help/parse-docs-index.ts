/**
 * Splits the Markdown of one page into a title, an intro and sections. Lines before the first
 * section go to the intro, later ones to the latest section. A section heading without an id
 * throws an error.
 */
export type DocKind = "guide" | "screen";

export interface DocSection {
  heading: string;
  id: string;
  body: string;
}

export interface DocPage {
  page: string;
  kind: DocKind;
  title: string;
  intro: string;
  sections: DocSection[];
}

/**
 * The `\s*` at the end also accepts the "\r" that splitting at "\n" leaves behind.
 */
const SECTION = /^## (.+?) \{#([a-z0-9-]+)\}\s*$/;

/** Parses a page of the manual. Each section needs an id, which screens and links refer to. */
export function parseDocsIndex(page: string, text: string, kind: DocKind = "screen"): DocPage {
  const lines = text.split("\n");
  // Only the first such line is the title. Without one, the page's name is used.
  const titleAt = lines.findIndex((line) => line.startsWith("# "));
  const title = titleAt === -1 ? page : (lines[titleAt] ?? "").slice(2).trim();
  const intro: string[] = [];
  const sections: { heading: string; id: string; lines: string[] }[] = [];
  for (const [index, line] of lines.entries()) {
    if (index === titleAt) continue;
    const [, heading, id] = SECTION.exec(line) ?? [];
    if (heading !== undefined && id !== undefined) sections.push({ heading: heading.trim(), id, lines: [] });
    else if (line.startsWith("## ")) {
      const folder = kind === "guide" ? "docs/user/guides" : "docs/user";
      throw new Error(`${folder}/${page}.md: section "${line.trimEnd()}" has no {#id}`);
    } else (sections.at(-1)?.lines ?? intro).push(line);
  }
  return {
    page,
    kind,
    title,
    intro: joined(intro),
    sections: sections.map(({ heading, id, lines: body }) => ({ heading, id, body: joined(body) })),
  };
}

/**
 * Removes the "\r" of Windows line endings, so the same page yields the same text everywhere.
 */
const joined = (lines: readonly string[]) => lines.join("\n").replaceAll("\r", "").trim();
