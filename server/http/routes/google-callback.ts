/*
 * Hands the query of Google's redirect to the sign-in code and shows the outcome as a small HTML
 * page.
 */
import { escapeHtml } from "../../../common/escape-html.js";
import { handleGoogleOAuthCallback } from "../../integrations/mail/google-sign-in.js";
import { type Answer, NO_SNIFF } from "../exchange.js";

/** Finishes the connection to Gmail. Google sends the browser here after the user has agreed or declined. */
export const answerGoogleCallback: Answer = async ({ query, response, site }) => {
  try {
    const result = await handleGoogleOAuthCallback(query, site.ctx.port);
    const page = result.ok
      ? pageOf("Gmail connected", "You can close this tab and return to Plenara.")
      : pageOf("Could not connect Gmail", result.error);
    // A failed connection is answered with 200 too, and only the page's text tells the difference.
    response.writeHead(200, { ...NO_SNIFF, "content-type": "text/html; charset=utf-8" }).end(page);
  } catch {
    // After an exception, the connection is closed without a page.
    response.destroy();
  }
};

/**
 * Escapes both texts, because an error message can contain characters that HTML would read as
 * markup.
 */
function pageOf(heading: string, line: string): string {
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Plenara</title>
<style>body { font-family: system-ui, sans-serif; margin: 3rem; }</style>
<h1>${escapeHtml(heading)}</h1>
<p>${escapeHtml(line)}</p>
</html>
`;
}
