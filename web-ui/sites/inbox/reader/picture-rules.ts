/*
 * Finds hidden and remote pictures in mails. The texts come from outsiders, so the time that a pattern takes must not
 * grow faster than the text's length.
 */

export interface PictureSize {
  width: string | null;
  height: string | null;
  style: string | null;
}

const TINY = /^0*[01](?:px)?$/i;
const HIDING_STYLE = /display\s*:\s*none|visibility\s*:\s*hidden|(?:^|;)\s*(?:width|height)\s*:\s*0*[01]px/i;

/** Whether a picture is invisible. Its only purpose is then to tell the sender that the mail was opened. */
export function isTrackingPixel({ width, height, style }: PictureSize): boolean {
  return TINY.test(width?.trim() ?? "") || TINY.test(height?.trim() ?? "") || HIDING_STYLE.test(style ?? "");
}

/**
 * Whether an attribute loads a picture from another server. `value` is an address, or a list of addresses with sizes.
 */
export function hasRemoteAddress(value: string): boolean {
  // Ignore `data:` addresses, because they contain the picture itself, and "//" can be part of it.
  return /(?:^|[\s,])(?:https?:)?\/\//i.test(value.replace(/\bdata:\S*/gi, ""));
}

export function hasRemoteCssAddress(css: string): boolean {
  return /url\(\s*(?:["']\s*)?(?:https?:)?\/\//i.test(css);
}

/** Returns the address of a picture that is part of the mail. Undefined if there is no such picture. */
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
 * Disables a mail's styles for dark screens, because mails are always shown on white, where light text would be
 * unreadable.
 */
export function withoutDarkRules(css: string): string {
  return css.replace(/\(\s*prefers-color-scheme\s*:\s*dark\s*\)/gi, "(max-width: 0)");
}
