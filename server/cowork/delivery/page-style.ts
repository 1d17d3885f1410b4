import { escapeHtml } from "../../../common/escape-html.js";
import { wordsOfMarkdown } from "../../../common/html/markdown-text.js";
import { readHtml } from "../../../common/html/read-html.js";
import type { OrgBrand } from "../../../common/org-brand.js";
import { currentBrand } from "../../store/brand/current-brand.js";
import { withHead } from "./printable-page.js";

/** Uses `:where`, so that the page's own styles override all of these rules. */
const PLAIN_PAGE = `
:where(body){max-width:46rem;margin:0 auto;padding:2.5rem 1.5rem;font-size:16px;line-height:1.55;color:#1f2328;background:#fff}
:where(h1,h2,h3,h4){margin:1.6em 0 .5em;line-height:1.25;break-after:avoid}
:where(h1){margin-top:0;font-size:2em;color:var(--accent)}
:where(h2){font-size:1.4em;color:var(--accent)}
:where(h3,h4){font-size:1.1em}
:where(a){color:var(--accent)}
:where(table){width:100%;margin:1.2em 0;border-collapse:collapse;font-size:.95em}
:where(th,td){padding:.5em .75em;border:1px solid #d0d4d9;text-align:left;vertical-align:top}
:where(th){background:#f3f4f6}
:where(caption){margin-bottom:.5em;text-align:left;font-weight:600}
:where(tr,figure,img){break-inside:avoid}
:where(dt){margin-top:.8em;font-weight:600}
:where(dd){margin-left:1.2em}
:where(img){max-width:100%;height:auto}
:where(blockquote){margin:1em 0;padding-left:1em;border-left:3px solid #d0d4d9}
@media print{@page{margin:18mm}:where(body){max-width:none;padding:0;font-size:11pt}}
`;

const HAS_OWN_STYLE = /<style\b|<link\b[^<>]*\bstylesheet\b/i;
const DEFAULT_ACCENT = "#1f2328";

type Brand = Pick<OrgBrand, "documentFont" | "primaryColor">;

/**
 * Returns what to insert at the start of a page: the organization's font, and a title and a plain style if the page has
 * none.
 */
export function pageHead(html: string, { documentFont = "", primaryColor = "" }: Readonly<Brand>): string {
  const font = documentFont.replace(/[^\p{L}\p{N} _-]/gu, "").trim();
  const accent = /^#(?:[0-9a-f]{3}|[0-9a-f]{6})$/i.test(primaryColor.trim())
    ? primaryColor.trim()
    : DEFAULT_ACCENT;
  const family = `${font && `"${font}",`}system-ui,"Segoe UI",Roboto,"Helvetica Neue",Arial,sans-serif`;
  const style = `:root{--accent:${accent}}:where(html){font-family:${family}}`;
  const title = titleOf(html);
  return `${title && `<title>${escapeHtml(title)}</title>`}<style>${style}${HAS_OWN_STYLE.test(html) ? "" : PLAIN_PAGE}</style>`;
}

/** Returns a page as users see it in the app. Its PDF looks the same. */
export function styledPage(html: string): string {
  return withHead(html, pageHead(html, currentBrand()));
}

/** Returns the first heading as the page's title. Empty if the page already has a title. */
function titleOf(html: string): string {
  const { title, text } = readHtml(html, { markdown: true });
  return title ? "" : wordsOfMarkdown(/^#+ (.+)$/m.exec(text)?.[1] ?? "");
}
