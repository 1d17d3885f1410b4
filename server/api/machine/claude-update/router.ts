/*
 * Maps the calls of the update page to their handlers. checkNow goes straight to the refresh and
 * so joins a check that is already running. The input of setPrefs leaves out dismissedVersion,
 * which a client changes through dismissVersion.
 */
import { z } from "zod";
import { procedure, router } from "../../procedures.js";
import { installMethodOverrideSchema, readPrefs } from "./prefs.js";
import { dismissVersion, setPrefs, updateStatus, upgradeClaude } from "./procedures.js";
import { refreshStatus } from "./status.js";

export const claudeUpdateRouter = router({
  status: procedure.query(() => updateStatus()),
  checkNow: procedure.mutation(() => refreshStatus()),
  upgrade: procedure.mutation(({ ctx }) => upgradeClaude(ctx)),
  prefs: procedure.query(() => readPrefs()),
  setPrefs: procedure
    .input(
      z.object({
        installMethodOverride: installMethodOverrideSchema.optional(),
        autoCheckEnabled: z.boolean().optional(),
      }),
    )
    .mutation(({ input }) => setPrefs(input)),
  dismissVersion: procedure
    .input(z.object({ version: z.string() }))
    .mutation(({ input }) => dismissVersion(input)),
});
