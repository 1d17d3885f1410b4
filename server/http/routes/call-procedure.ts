import type { Answer } from "../exchange.js";

const BASE = "/trpc/";

export const callProcedure: Answer = async ({ request, response, path, site }) => {
  const procedures = await site.getProcedures();
  procedures.answerRequest(request, response, path.slice(BASE.length));
};
