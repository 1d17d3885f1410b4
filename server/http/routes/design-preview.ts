import { findDesignFile } from "../design-file.js";
import { type Answer, sendText } from "../exchange.js";
import { hostName } from "../origin-guard.js";

/**
 * Sends the browser to the listener of the previews. Agents write these pages: on the page's own origin their
 * scripts could type into terminals. To a browser "localhost" and "127.0.0.1" are two sites, so the name stays.
 */
export const answerDesignPreview: Answer = async ({ request, response, path, site }) => {
  // The design of one client could open that of another from here, and read it on the origin that they share.
  if (!["same-origin", "none"].includes(String(request.headers["sec-fetch-site"] ?? "none"))) {
    sendText(response, 403, "Forbidden");
    return;
  }
  const found = await findDesignFile(path);
  if ("status" in found) {
    sendText(response, found.status, found.text);
    return;
  }
  const { port, pathOf } = await site.getPreviewServer();
  const location = `http://${hostName(request.headers.host)}:${port}${pathOf(request.url ?? path)}`;
  // The port is another one after each start.
  response.writeHead(302, { location, "cache-control": "no-store" }).end();
};
