/** Forbids scripts and all requests except for images, because a page may contain text by strangers. */
const CONTENT_SECURITY_META = `<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src https: data:; style-src 'unsafe-inline'">`;

const UNSAFE_TAG = /<(?=(?:meta|base|iframe|frame|object|embed)(?:[\s/>]|$))/gi;
const DOCTYPE = /^\s*<!doctype[^>]*>/i;

/** Makes a page safe to open in a browser on this machine. `head` is inserted before the page's own content. */
export function printablePage(html: string, head = ""): string {
  return withHead(html.replace(UNSAFE_TAG, "<x-"), `${CONTENT_SECURITY_META}<meta charset="utf-8">${head}`);
}

/** Inserts `head`. Adds a missing doctype, because without one browsers use outdated layout rules. */
export function withHead(html: string, head: string): string {
  const doctype = DOCTYPE.exec(html)?.[0] ?? "";
  return (doctype || "<!doctype html>") + head + html.slice(doctype.length);
}
