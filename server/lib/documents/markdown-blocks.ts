export interface MarkdownBlock {
  text: string;
  /** 0 for a paragraph, 1 to 3 for a heading. */
  level: number;
}

/** The paragraphs and headings of a text. All other marks stay as they were written. */
export function markdownBlocks(body: string): MarkdownBlock[] {
  return body.split(/\n{2,}/).flatMap((part) => {
    const text = part.trim();
    if (!text) return [];
    const [, marks = "", heading = ""] = /^(#{1,3})\s+(\S.*)$/.exec(text) ?? [];
    return [marks ? { text: heading, level: marks.length } : { text, level: 0 }];
  });
}
