/*
 * Offers the connection settings and the feature gates as two queries, which pass their context on
 * to the functions that read them.
 */
import { createProcedureKit } from "../../lib/procedure-kit.js";
import type { StoreContext } from "../context.js";
import { readConnections, readGates } from "./read-connections.js";

const { router, procedure } = createProcedureKit<StoreContext>();

export const connectionsRouter = router({
  read: procedure.query(({ ctx }) => readConnections(ctx)),
  gates: procedure.query(({ ctx }) => readGates(ctx)),
});
