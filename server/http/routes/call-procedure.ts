import { type Answer, sendText } from "../exchange.js";

const BASE = "/trpc/";

export const callProcedure: Answer = async ({ request, response, path, site }) => {
  const use = request.headers["sec-fetch-dest"];
  if (use !== undefined && use !== "empty") {
    // An image or a link caused this request, for example in a mail. All calls by the page itself say "empty".
    sendText(response, 403, "Forbidden");
    return;
  }
  const procedures = await site.getProcedures();
  procedures.answerRequest(request, response, path.slice(BASE.length));
};
