import { readHtml } from "../../../common/html/read-html.js";

/** Converts a page to Markdown. Keeps headings, paragraphs, lists, links and table rows. */
export function htmlToMarkdown(html: string): { title: string | null; body: string } {
  const { title, text: body } = readHtml(html, { markdown: true });
  return { title, body };
}
