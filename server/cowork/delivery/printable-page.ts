/** No scripts, no requests but for images: a page may hold words of strangers. */
const CONTENT_SECURITY_META = `<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src https: data:; style-src 'unsafe-inline'">`;

const UNSAFE_TAG = /<(?=(?:meta|base|iframe|frame|object|embed)(?:[\s/>]|$))/gi;
const DOCTYPE = /^\s*<!doctype[^>]*>/i;

/** A page as it may be opened in a browser on this machine. `head` comes before all that it says itself. */
export function printablePage(html: string, head = ""): string {
  return withHead(html.replace(UNSAFE_TAG, "<x-"), `${CONTENT_SECURITY_META}<meta charset="utf-8">${head}`);
}

/** Without a doctype a browser would draw its tables as thirty years ago. */
export function withHead(html: string, head: string): string {
  const doctype = DOCTYPE.exec(html)?.[0] ?? "";
  return (doctype || "<!doctype html>") + head + html.slice(doctype.length);
}
