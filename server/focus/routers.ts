import { z } from "zod";
import { focusSetupPatchSchema } from "../../common/records/focus-session.js";
import type { AgentsContext } from "../agents/context.js";
import { createProcedureKit } from "../lib/procedure-kit.js";
import { listSessionSummaries, updateSetup } from "./session-procedures.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

const sessionId = z.string().regex(/^[A-Za-z0-9-]{1,64}$/, "Invalid session id");

export const focusRouter = router({
  list: procedure.query(() => listSessionSummaries()),
  updateSetup: procedure
    .input(z.object({ sessionId, patch: focusSetupPatchSchema }))
    .mutation(({ input }) => updateSetup(input)),
});
