import { escapeHtml } from "../../common/escape-html.js";

/** Follows the system's light or dark appearance. */
const STYLE = `
:root { color-scheme: light dark; --accent: #3b5bdb; --quiet: color-mix(in srgb, CanvasText 65%, Canvas); --line: color-mix(in srgb, CanvasText 18%, Canvas); }
* { box-sizing: border-box; }
html, body { height: 100%; margin: 0; }
body { font: 0.9375rem/1.5 system-ui, sans-serif; background: Canvas; color: CanvasText; }
h1 { font-size: 1.0625rem; line-height: 1.35; margin: 0; }
p { margin: 0; }
button { font: inherit; padding: 0.375rem 1rem; border: 1px solid var(--line); border-radius: 0.375rem; background: color-mix(in srgb, CanvasText 5%, Canvas); color: inherit; }
button:hover { background: color-mix(in srgb, CanvasText 10%, Canvas); }
button.first { background: var(--accent); border-color: var(--accent); color: #fff; }
button.first:hover { background: color-mix(in srgb, var(--accent) 88%, black); }
button:disabled { opacity: 0.6; }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
@media (prefers-color-scheme: dark) { :root { --accent: #5c7cfa; } button.first { color: #10131f; } }
`;

interface OwnPage {
  title: string;
  style: string;
  /** Trusted: whoever writes it has escaped what comes from elsewhere. */
  body: string;
  script: string;
}

/** A whole page of the shell's own, without anything from outside. */
export function ownPageHtml({ title, style, body, script }: OwnPage): string {
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>${escapeHtml(title)}</title>
<style>${STYLE}${style}</style>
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
