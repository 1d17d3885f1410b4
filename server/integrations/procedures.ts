/*
 * Binds the procedure kit to `AgentsContext`, which types `ctx` in the procedures.
 */
import type { AgentsContext } from "../agents/context.js";
import { createProcedureKit } from "../lib/procedure-kit.js";

export const { router, procedure } = createProcedureKit<AgentsContext>();
