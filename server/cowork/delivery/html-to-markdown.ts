import { attributeOf, decodeReferences, scanHtml } from "../../../common/html/scan-html.js";
import { oneLine } from "../../../common/one-line.js";

const BLOCKS = new Set(
  "p div section article header footer main ul ol blockquote table h1 h2 h3 h4 h5 h6".split(" "),
);
const DEEPEST_HEADING = 3;
const LINK = /^(?:https?:|mailto:)[^\s()<>[\]]+$/i;

/** A page as Markdown: headings, paragraphs, lists, links, and the rows of tables. */
export function htmlToMarkdown(html: string): { title: string | null; body: string } {
  let title: string | null = null;
  const parts: string[] = [];
  let pendingUrl: string | null = null;
  let cells = 0;
  const closeLink = () => {
    if (pendingUrl !== null) parts.push(`](${pendingUrl})`);
    pendingUrl = null;
  };
  for (const piece of scanHtml(html)) {
    if (piece.kind === "text") {
      parts.push(decodeReferences(piece.text).replace(/\s+/g, " "));
      continue;
    }
    if (piece.kind === "raw") {
      if (piece.name === "title") title ||= oneLine(decodeReferences(piece.content)) || null;
      continue;
    }
    const { name, isClosing, attributes } = piece;
    if (BLOCKS.has(name)) {
      parts.push("\n\n");
      const level = /^h([1-6])$/.exec(name)?.[1];
      if (level && !isClosing) parts.push(`${"#".repeat(Math.min(Number(level), DEEPEST_HEADING))} `);
    } else if (name === "a") {
      closeLink();
      const url = isClosing ? "" : decodeReferences(attributeOf(attributes, "href") ?? "").trim();
      if (LINK.test(url)) {
        parts.push("[");
        pendingUrl = url;
      }
    } else if (name === "br") {
      parts.push("\n");
    } else if (isClosing) {
      // Only the beginnings of rows, cells and entries show.
    } else if (name === "li") {
      parts.push("\n- ");
    } else if (name === "tr") {
      parts.push("\n");
      cells = 0;
    } else if (name === "td" || name === "th") {
      if (cells > 0) parts.push(" | ");
      cells += 1;
    }
  }
  closeLink();
  const lines = parts.join("").split("\n");
  const body = lines
    .map((line) => line.trim())
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
  return { title, body };
}
