/** No scripts, no requests but for images: a page may hold words of strangers. */
export const CONTENT_SECURITY_META = `<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src https: data:; style-src 'unsafe-inline'">`;

const UNSAFE_TAG = /<(?=(?:meta|base|iframe|frame|object|embed)(?:[\s/>]|$))/gi;
const DOCTYPE = /^\s*<!doctype[^>]*>/i;

/** A page as it may be opened in a browser on this machine. */
export function printablePage(html: string): string {
  const safe = html.replace(UNSAFE_TAG, "<x-");
  const doctype = DOCTYPE.exec(safe)?.[0] ?? "";
  return `${doctype}${CONTENT_SECURITY_META}<meta charset="utf-8">${safe.slice(doctype.length)}`;
}
