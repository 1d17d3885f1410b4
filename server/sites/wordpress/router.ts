import type { AgentsContext } from "../../agents/context.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

/** A client's WordPress site that designs can be deployed to. */
export interface WordpressSite {
  id: string;
  name: string;
}

export const sitesRouter = router({
  list: procedure.query(async (): Promise<WordpressSite[]> => []),
});
