/*
 * Maps the calls of the setup page to their handlers. The schema turns away a step other than
 * "install" or "login" before the handler runs.
 */
import { z } from "zod";
import { procedure, router } from "../../procedures.js";
import { isSetupAlive, setupStatus, startSetup, stopSetup } from "./procedures.js";

export const claudeSetupRouter = router({
  status: procedure.query(() => setupStatus()),
  alive: procedure.query(({ ctx }) => isSetupAlive(ctx)),
  start: procedure
    .input(z.object({ step: z.enum(["install", "login"]) }))
    .mutation(({ ctx, input }) => startSetup(ctx, input)),
  stop: procedure.mutation(({ ctx }) => stopSetup(ctx)),
});
