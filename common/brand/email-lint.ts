import { EMAIL_LIMITS } from "../email-limits.js";

/** A problem in a text: it breaks the brand guide, or a limit of mail clients. */
export interface BrandFinding {
  rule: string;
  /** The line of the problem, counted from 1. 0 means the whole text. */
  line: number;
  /** Explains the problem to the agent or the person who wrote the text. */
  detail: string;
}

/** A text without any of these tags isn't an HTML e-mail. */
const MAIL_TAGS = new Set(["table", "td", "div", "img", "a", "p"]);
const FORBIDDEN_TAGS = new Set(["script", "form", "iframe"]);

/** Finds problems in an HTML e-mail that its author doesn't see. Takes linear time, even for malicious texts. */
export function lintEmailHtml(html: string): BrandFinding[] {
  const findings: BrandFinding[] = [];
  const add = (rule: string, detail: string) => findings.push({ rule, line: 0, detail });

  const size = new TextEncoder().encode(html).length;
  if (size > EMAIL_LIMITS.maxBytes) {
    const limit = `${kilobytes(EMAIL_LIMITS.maxBytes)}KB`;
    add(
      "email-too-heavy",
      `${kilobytes(size)}KB. Gmail clips past ${limit} and hides the rest, usually taking the unsubscribe with it.`,
    );
  }
  const tags = countTags(html);
  if (tags.ofMail === 0) return findings;

  if (tags.imagesWithoutAlt > 0) {
    add(
      "email-img-no-alt",
      `${tags.imagesWithoutAlt} image(s) with no alt attribute. With images off, the alt text IS the email.`,
    );
  }
  if (tags.forbidden > 0) {
    add(
      "email-forbidden-tag",
      "Script, form or iframe. Stripped by every client, and their presence raises a spam score.",
    );
  }
  if (/\bdisplay\s*:\s*(?:flex|grid)\b/i.test(html)) {
    add(
      "email-modern-css",
      "Flexbox or grid. The Word engine Outlook uses ignores it and the layout collapses to one column.",
    );
  }
  if (tags.styleSheets > 0) {
    add("email-external-css", "External stylesheet. Email clients do not fetch it.");
  }
  if (tags.dataTables > 0) {
    add(
      "email-table-role",
      `${tags.dataTables} layout table(s) without role="presentation". A screen reader reads them as data tables.`,
    );
  }
  const small = firstSmallFont(html);
  if (small !== undefined) {
    add(
      "email-font-too-small",
      `${small}px text. Nothing below ${EMAIL_LIMITS.minAnyPx}px is legible on a phone.`,
    );
  }
  if (!html.includes("color-scheme")) {
    add(
      "email-no-color-scheme",
      "No color-scheme meta. Without it a client inverts the email however it likes, and several do.",
    );
  }
  if (!/unsubscribe/i.test(html)) {
    add(
      "email-no-unsubscribe",
      "No unsubscribe. Required by law, and its absence makes a spam complaint the only way out.",
    );
  }
  return findings;
}

/** Reports an e-mail without a plain-text part. Null if it has one. */
export function plainTextFinding(text?: string | null): BrandFinding | null {
  if (text?.trim()) return null;
  const detail = "No plain-text part. Filters read it, and its absence is itself a spam signal.";
  return { rule: "email-no-plain-text", line: 0, detail };
}

function kilobytes(bytes: number): number {
  return Math.round(bytes / 1_000);
}

/**
 * Counts the tags in one pass through the text. A tag without its closing bracket ends where the next one starts.
 * Quoted values may contain brackets.
 */
function countTags(html: string) {
  const counts = { ofMail: 0, imagesWithoutAlt: 0, forbidden: 0, styleSheets: 0, dataTables: 0 };
  const tags = /<([a-z][\w:-]*)((?:[^<>=]+|=\s*"[^"]*"|=\s*'[^']*'|=)*)/gi;
  for (const [, tag = "", attributes = ""] of html.matchAll(tags)) {
    const name = tag.toLowerCase();
    if (MAIL_TAGS.has(name)) counts.ofMail++;
    if (FORBIDDEN_TAGS.has(name)) counts.forbidden++;
    if (name === "img" && !hasAlt(attributes)) counts.imagesWithoutAlt++;
    if (name === "link" && /stylesheet/i.test(attributes)) counts.styleSheets++;
    if (name === "table" && !isForLayout(attributes)) counts.dataTables++;
  }
  return counts;
}

function hasAlt(attributes: string): boolean {
  const names = attributes.replace(/=\s*(?:"[^"]*"|'[^']*')/g, "= ");
  return /(?:^|[\s/])alt(?=[\s/=]|$)/i.test(names);
}

function isForLayout(attributes: string): boolean {
  return /(?:^|[\s/"'])role\s*=\s*(["'])presentation\1/i.test(attributes);
}

/**
 * Returns the first font size that is too small to read. Ignores sizes up to one pixel, because such text is hidden on
 * purpose.
 */
function firstSmallFont(html: string): number | undefined {
  for (const [, size] of html.matchAll(/font-size\s*:\s*(\d+(?:\.\d+)?)px/gi)) {
    if (Number(size) > 1 && Number(size) < EMAIL_LIMITS.minAnyPx) return Number(size);
  }
  return undefined;
}
