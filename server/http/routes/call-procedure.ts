import { type Answer, sendText } from "../exchange.js";

const BASE = "/trpc/";

export const callProcedure: Answer = async ({ request, response, path, site }) => {
  const use = request.headers["sec-fetch-dest"];
  if (use !== undefined && use !== "empty") {
    // A picture or a link in somebody's mail. The page's own calls, event streams and last words all say "empty".
    sendText(response, 403, "Forbidden");
    return;
  }
  const procedures = await site.getProcedures();
  procedures.answerRequest(request, response, path.slice(BASE.length));
};
