/*
 * Maps three Google procedures: reading the status is a query, while connecting and disconnecting
 * are mutations.
 */
import { procedure, router } from "../procedures.js";
import { connectUrl, disconnect, googleStatus } from "./google-procedures.js";

export const googleRouter = router({
  status: procedure.query(() => googleStatus()),
  connectUrl: procedure.mutation(({ ctx }) => connectUrl(ctx)),
  disconnect: procedure.mutation(() => disconnect()),
});
