import { readHtml } from "../../../common/html/read-html.js";

/** A page as Markdown: headings, paragraphs, lists, links, and the rows of tables. */
export function htmlToMarkdown(html: string): { title: string | null; body: string } {
  const { title, text: body } = readHtml(html, { markdown: true });
  return { title, body };
}
