/*
 * Offers the dependency check to clients: a query for the last result, and mutations that install
 * something or check again. Empty ids are rejected.
 */
import { z } from "zod";
import { procedure, router } from "../../procedures.js";
import { dependencyStatus, installDependency, recheckDependencies } from "./procedures.js";

export const dependenciesRouter = router({
  status: procedure.query(() => dependencyStatus()),
  install: procedure
    .input(z.object({ checkId: z.string().min(1) }))
    .mutation(({ ctx, input }) => installDependency(ctx, input)),
  recheck: procedure.mutation(({ ctx }) => recheckDependencies(ctx)),
});
