import DOMPurify from "dompurify";
import { linksOpenByThemselves, restrictLinks } from "./mail-links.js";
import {
  hasRemoteAddress,
  hasRemoteCssAddress,
  isTrackingPixel,
  type ResolveCid,
  withEmbeddedAddresses,
  withEmbeddedCssAddresses,
  withoutDarkRules,
} from "./picture-rules.js";

/*
 * A mail's HTML comes from an outsider. It is shown in a frame without scripts, under a policy that only lets it load
 * the mail's own pictures, and others if the user allows it. It is also cleaned before that, because frames and
 * resource links would still make the browser look up the sender's host.
 */

const PIECE_CHARS = 1_024;
const WRITING_LIMIT_MS = 500;
const MAX_ELEMENTS = 20_000;
const MAX_ATTRIBUTES = 200;

/** Attributes that can contain a picture's address. */
const PICTURE_ATTRIBUTES = ["src", "srcset", "background", "poster", "href", "xlink:href"];

/** The only path on the page's own server that a mail may load from. */
const INLINE_IMAGES = "/api/email-inline-image";

const STYLE = `
html, body { margin: 0; padding: 0; }
body { padding: 16px; background: #ffffff; color: #1f2937; font: 14px/1.5 system-ui, sans-serif; overflow-wrap: break-word; }
img { max-width: 100%; height: auto; }
table { max-width: 100%; }
a { color: #A41E22; }
`;

/** A mail's HTML after parsing and cleaning. */
export interface CleanMail {
  page: Element;
  hasRemoteImages: boolean;
}

/**
 * Parses and cleans a mail's HTML. Null for a mail that would freeze the page, because a few kilobytes can grow into a
 * hundred thousand elements.
 */
export function cleanMail(html: string, resolveCid: ResolveCid): CleanMail | null {
  const parsed = parseMail(html);
  const page = parsed && DOMPurify.sanitize(parsed, { WHOLE_DOCUMENT: true, RETURN_DOM: true });
  if (!page) return null;
  stripTrackingPixels(page);
  rewriteCidReferences(page, resolveCid);
  if (linksOpenByThemselves()) restrictLinks(page);
  return { page, hasRemoteImages: hasRemoteImages(page) };
}

/** Parses the HTML piece by piece, so that it can stop when it takes too long. The document loads nothing. */
function parseMail(html: string): Element | null {
  const page = document.implementation.createHTMLDocument("");
  const endMs = performance.now() + WRITING_LIMIT_MS;
  for (let start = 0; start < html.length; start += PIECE_CHARS) {
    if (performance.now() > endMs) return null;
    page.write(html.slice(start, start + PIECE_CHARS));
  }
  page.close();
  // Remove templates, because they are invisible, and the elements in them wouldn't be counted below.
  for (const template of page.querySelectorAll("template")) template.remove();
  const elements = page.getElementsByTagName("*");
  if (elements.length > MAX_ELEMENTS) return null;
  for (const element of elements) if (element.attributes.length > MAX_ATTRIBUTES) return null;
  // Remove comment marks, because many mail programs put their styles between them and the cleaning would then remove
  // the styles.
  for (const style of page.querySelectorAll("style")) {
    style.textContent = style.textContent.replaceAll("<!--", "").replaceAll("-->", "");
  }
  return page.documentElement;
}

function stripTrackingPixels(page: Element): void {
  for (const image of page.querySelectorAll("img")) {
    const [width = null, height = null, style = null] = ["width", "height", "style"].map((name) =>
      image.getAttribute(name),
    );
    if (isTrackingPixel({ width, height, style })) image.remove();
  }
}

function rewriteCidReferences(page: Element, resolveCid: ResolveCid): void {
  for (const { element, name, value } of pictureAddresses(page)) {
    element.setAttribute(name, withEmbeddedAddresses(value, resolveCid));
  }
  for (const element of page.querySelectorAll("[style]")) {
    const style = element.getAttribute("style") ?? "";
    element.setAttribute("style", withEmbeddedCssAddresses(style, resolveCid));
  }
  for (const style of page.querySelectorAll("style")) {
    style.textContent = withoutDarkRules(withEmbeddedCssAddresses(style.textContent, resolveCid));
  }
}

function hasRemoteImages(page: Element): boolean {
  const styles = [
    ...Array.from(page.querySelectorAll("[style]"), (element) => element.getAttribute("style") ?? ""),
    ...Array.from(page.querySelectorAll("style"), ({ textContent }) => textContent),
  ];
  return (
    pictureAddresses(page).some(({ value }) => hasRemoteAddress(value)) || styles.some(hasRemoteCssAddress)
  );
}

function pictureAddresses(page: Element) {
  return Array.from(page.querySelectorAll("*")).flatMap((element) =>
    // Skip links, because the browser doesn't load their addresses.
    element.matches("a, area")
      ? []
      : PICTURE_ATTRIBUTES.flatMap((name) => {
          const value = element.getAttribute(name);
          return value ? [{ element, name, value }] : [];
        }),
  );
}

export interface MailDocumentOptions {
  allowRemoteImages: boolean;
  inlineImageOrigin: string;
}

/** Returns the whole document for the frame. */
export function buildMailDocument(
  { page }: CleanMail,
  { allowRemoteImages, inlineImageOrigin }: MailDocumentOptions,
): string {
  const policy = [
    "default-src 'none'",
    "style-src 'unsafe-inline'",
    `img-src data: ${inlineImageOrigin}${INLINE_IMAGES}${allowRemoteImages ? " https: http:" : ""}`,
    "font-src data:",
  ].join("; ");
  const head = [
    '<meta charset="utf-8">',
    `<meta http-equiv="Content-Security-Policy" content="${policy}">`,
    // Without this, the browser would look up a link's host as soon as the pointer is on it.
    '<meta http-equiv="x-dns-prefetch-control" content="off">',
    '<meta name="referrer" content="no-referrer">',
    '<base target="_blank">',
    `<style>${STYLE}</style>`,
  ].join("");
  const direction = page.getAttribute("dir") === "rtl" ? ' dir="rtl"' : "";
  const styles = page.querySelector(":scope > head")?.innerHTML ?? "";
  const body = page.querySelector(":scope > body")?.outerHTML ?? "";
  // The policy applies only to what comes after it, so nothing from the mail may come before it.
  return `<!doctype html><html${direction}><head>${head}${styles}</head>${body}</html>`;
}
