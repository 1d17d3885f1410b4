import { escapeHtml } from "../../common/escape-html.js";

/** The style of our own texts and buttons, both on our own pages and on top of the application's page. */
export const OWN_LOOK = `
:root, :host {
  --accent: light-dark(#3b5bdb, #5c7cfa);
  --on-accent: light-dark(#fff, #10131f);
  --quiet: color-mix(in srgb, CanvasText 65%, Canvas);
  --line: color-mix(in srgb, CanvasText 18%, Canvas);
}
* { box-sizing: border-box; }
h1 { font-size: 1.0625rem; line-height: 1.35; margin: 0; }
p { margin: 0; }
button { font: inherit; padding: 0.375rem 1rem; border: 1px solid var(--line); border-radius: 0.375rem; background: color-mix(in srgb, CanvasText 5%, Canvas); color: inherit; }
button:hover { background: color-mix(in srgb, CanvasText 10%, Canvas); }
button.first { background: var(--accent); border-color: var(--accent); color: var(--on-accent); }
button.first:hover { background: color-mix(in srgb, var(--accent) 88%, black); }
button:disabled { opacity: 0.6; }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
`;

export const OWN_FONT = "font: 0.9375rem/1.5 system-ui, sans-serif; background: Canvas; color: CanvasText;";

/**
 * The style of an overlay. Its host element needs `!important`, because the page's own rules also apply to it, but not
 * to its content. The overlay is light or dark like the page.
 */
export const OVERLAY_STYLE = `
:host { position: fixed !important; inset: 0 !important; width: auto !important; height: auto !important; margin: 0 !important; padding: 0 !important; border: 0 !important; background: none !important; overflow: visible !important; pointer-events: none; }
main { position: absolute; max-width: calc(100% - 2rem); max-height: calc(100% - 4.5rem); overflow: auto; pointer-events: auto; ${OWN_FONT} border: 1px solid var(--line); border-radius: 0.5rem; box-shadow: 0 0.5rem 2rem rgb(0 0 0 / 0.35); }
`;

/** The style of our own pages, which are light or dark like the system. */
const STYLE = `
:root { color-scheme: light dark; }
html, body { height: 100%; margin: 0; }
body { ${OWN_FONT} }
`;

interface OwnPage {
  title: string;
  style: string;
  /** Text from elsewhere must already be escaped. */
  body: string;
  script: string;
}

/** Returns a complete page of the desktop application, which loads nothing else. */
export function ownPageHtml({ title, style, body, script }: OwnPage): string {
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>${escapeHtml(title)}</title>
<style>${OWN_LOOK}${STYLE}${style}</style>
</head>
<body>
${body}
<script>${script}</script>
</body>
</html>
`;
}

export function dataUrl(html: string): string {
  return `data:text/html;charset=utf-8,${encodeURIComponent(html)}`;
}
