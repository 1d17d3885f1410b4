import { findDesignFile } from "../design-file.js";
import { type Answer, sendText } from "../exchange.js";
import { hostName } from "../origin-guard.js";

/**
 * Redirects the browser to a design on the preview server. Agents write the designs, and on the origin of Plenara's own
 * page, their scripts could type into terminals. Keeps the host name, because the preview server refuses frames from
 * another site, and to browsers "localhost" and "127.0.0.1" are two sites.
 */
export const answerDesignPreview: Answer = async ({ request, response, path, site }) => {
  // Refuse requests by other pages. Otherwise one client's design could open another's through this route, and read it
  // because both have the same origin.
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
  // Don't let the browser cache the redirect, because the port changes with each start of the server.
  response.writeHead(302, { location, "cache-control": "no-store" }).end();
};
