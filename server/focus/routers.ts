import { z } from "zod";
import { focusSetupPatchSchema } from "../../common/records/focus-session.js";
import { filesRouter } from "./files/router.js";
import { gitRouter } from "./git/router.js";
import { onSession, procedure, router } from "./input.js";
import { listSessionSummaries, updateSetup } from "./session-procedures.js";

export const focusRouter = router({
  files: filesRouter,
  git: gitRouter,
  list: procedure.query(() => listSessionSummaries()),
  updateSetup: onSession
    .input(z.object({ patch: focusSetupPatchSchema }))
    .mutation(({ input }) => updateSetup(input)),
});
