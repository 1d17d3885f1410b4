/*
 * Passes the request's target to `serveFocusImage` and turns an early failure into an empty 500.
 */
import { serveFocusImage } from "../../focus/files/serve-focus-image.js";
import type { Answer } from "../exchange.js";

export const answerFocusImage: Answer = async ({ request, response, site }) => {
  try {
    await serveFocusImage(request.url ?? "", response, site.ctx.getFocusStore);
  } catch (error) {
    // The status can't change any more once the headers are sent, so the caller gets the error.
    if (response.headersSent) throw error;
    response.writeHead(500).end();
  }
};
