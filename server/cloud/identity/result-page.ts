/*
 * Builds the complete HTML page for the browser, with inline styles so that it needs no further
 * request to the loopback server.
 */
import type { CallbackResult } from "./loopback-server.js";

/**
 * Covers the characters that could end the text or start markup. The error text can come from the
 * callback URL, so it must be escaped before it enters the page.
 */
const ENTITIES: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };

/** Returns the page that the browser shows after the sign-in. */
export function signInResultPage({ code, error }: CallbackResult): string {
  // Both headings are fixed texts, so only `text` is escaped below.
  const [heading, text] = code
    ? ["You're signed in", "Plenara has what it needs. You can close this tab and go back to the app."]
    : ["Sign-in failed", error || "Something went wrong."];
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Plenara</title>
<style>
:root { color-scheme: light dark; }
body { font: 1rem/1.5 system-ui, sans-serif; display: grid; place-content: center; min-height: 100vh; margin: 0; padding: 1.5rem; box-sizing: border-box; text-align: center; }
h1 { font-size: 1.5rem; margin: 0 0 0.5rem; }
p { margin: 0; max-width: 28rem; }
</style>
</head>
<body>
<main>
<h1>${heading}</h1>
<p>${text.replace(/[&<>"]/g, (letter) => ENTITIES[letter] ?? letter)}</p>
</main>
</body>
</html>
`;
}
