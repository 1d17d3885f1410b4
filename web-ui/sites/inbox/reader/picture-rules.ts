/*
 * Which pictures of a mail hide, and which lie elsewhere. The texts are a stranger's: no pattern may take longer than
 * the text is long.
 */

export interface PictureSize {
  width: string | null;
  height: string | null;
  style: string | null;
}

const TINY = /^0*[01](?:px)?$/i;
const HIDING_STYLE = /display\s*:\s*none|visibility\s*:\s*hidden|(?:^|;)\s*(?:width|height)\s*:\s*0*[01]px/i;

/** A picture that nobody is meant to see is there to tell its sender that the mail was opened. */
export function isTrackingPixel({ width, height, style }: PictureSize): boolean {
  return TINY.test(width?.trim() ?? "") || TINY.test(height?.trim() ?? "") || HIDING_STYLE.test(style ?? "");
}

/** For one address, and for a list of them with their sizes. */
export function hasRemoteAddress(value: string): boolean {
  // A picture written out in the address may hold any characters.
  return /(?:^|[\s,])(?:https?:)?\/\//i.test(value.replace(/\bdata:\S*/gi, ""));
}

export function hasRemoteCssAddress(css: string): boolean {
  return /url\(\s*(?:["']\s*)?(?:https?:)?\/\//i.test(css);
}

/** Gives the address of a picture that stands inside the mail; nothing for one that doesn't. */
export type ResolveCid = (cid: string) => string | undefined;

export function withEmbeddedAddresses(value: string, resolveCid: ResolveCid): string {
  return value.replace(/\bcid:([^\s"',>]+)/gi, (all, cid: string) => resolveCid(cid) ?? all);
}

export function withEmbeddedCssAddresses(css: string, resolveCid: ResolveCid): string {
  return css.replace(
    /(url\(\s*["']?)cid:([^\s"')]+)/gi,
    (all, start: string, cid: string) => start + (resolveCid(cid) ?? all.slice(start.length)),
  );
}

/**
 * Mails lie on white paper in every theme. Rules for dark screens would turn only parts of them: those that rely on the
 * mail program for the rest become unreadable.
 */
export function withoutDarkRules(css: string): string {
  return css.replace(/\(\s*prefers-color-scheme\s*:\s*dark\s*\)/gi, "(max-width: 0)");
}
