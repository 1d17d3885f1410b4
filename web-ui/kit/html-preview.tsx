import type { DOMPurify } from "dompurify";
import { useEffect, useMemo, useState } from "react";
import { Button } from "./button.js";

const POLICY = "default-src 'none'; style-src 'unsafe-inline'; img-src data:";

/**
 * Lets an HTML document load pictures and nothing else. The policy must come before anything that loads. With
 * `remotePictures: false`, pictures from the web aren't loaded either, because their server would learn that the
 * document was opened.
 */
export function lockDownHtml(html: string, { remotePictures = true } = {}): string {
  const doctype = /^\s*<!doctype[^>]*>/i.exec(html)?.[0] ?? "";
  const policy = `<meta http-equiv="Content-Security-Policy" content="${POLICY}${remotePictures ? " https:" : ""}">`;
  return doctype + policy + html.slice(doctype.length);
}

/**
 * Finds HTML that may load pictures. Also matches plain text that looks like it, because an unneeded button does less
 * harm than a missing picture.
 */
const REMOTE_PICTURES = /<(?:img|image|video|table|td|body)\b|url\(/i;

/**
 * Shows an HTML file as a web page. Loads nothing from the web before the user agrees, because a picture's address
 * could send what an agent has read to the file's author.
 */
export function HtmlPreview({ html }: { html: string }) {
  const [opened, setOpened] = useState<string | null>(null);
  const isOpened = opened === html;
  const purify = usePurify();
  const source = useMemo(() => {
    if (isOpened) return lockDownHtml(html);
    // The HTML must also be cleaned, because no policy keeps a browser from looking up the hosts that the document
    // names.
    return purify && lockDownHtml(purify.sanitize(html, { WHOLE_DOCUMENT: true }), { remotePictures: false });
  }, [html, isOpened, purify]);
  const hasPictures = /https:/i.test(html) && REMOTE_PICTURES.test(html);
  return (
    <div className="flex flex-col gap-2">
      {hasPictures && !isOpened && (
        <p className="flex flex-wrap items-center gap-x-3 gap-y-1 rounded-control bg-surface-2 px-3 py-1.5 text-label text-muted">
          Pictures from the web are not loaded.
          <Button type="button" size="sm" aria-label="Show pictures" onClick={() => setOpened(html)}>
            Show
          </Button>
        </p>
      )}
      <iframe
        title="Preview"
        sandbox=""
        srcDoc={source ?? ""}
        className="h-112 w-full rounded-control bg-paper"
      />
    </div>
  );
}

/** Returns the HTML cleaner, which is loaded with the first preview. Null until then, or if it can't be loaded. */
function usePurify(): DOMPurify | null {
  const [purify, setPurify] = useState<{ current: DOMPurify } | null>(null);
  useEffect(() => {
    let isShown = true;
    import("dompurify").then(
      (module) => isShown && setPurify({ current: module.default }),
      () => undefined,
    );
    return () => {
      isShown = false;
    };
  }, []);
  return purify?.current ?? null;
}
