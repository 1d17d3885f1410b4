import { z } from "zod";
import type { AgentsContext } from "../agents/context.js";
import { createProcedureKit } from "../lib/procedure-kit.js";
import { brainLogAccess } from "./brain/log-access.js";
import { listBrainLoads } from "./brain-load/list-profiles.js";
import { listOrganizations, useOrganization } from "./identity/organizations.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

export { memoryRouter } from "./memory/router.js";

export const organizationsRouter = router({
  list: procedure.query(({ ctx }) => listOrganizations(ctx)),
  use: procedure
    .input(z.object({ organization: z.uuid().nullable() }))
    .mutation(({ input }) => useOrganization(input)),
});

export { docsRouter } from "./docs/router.js";
export { insightsRouter } from "./insights/router.js";
export { sowRouter } from "./scope/router.js";
export { adminUsersRouter, usageRouter } from "./usage/router.js";

export const brainLoadRouter = router({
  list: procedure.query(() => listBrainLoads()),
});

export const brainLogRouter = router({
  access: procedure.query(() => brainLogAccess()),
});
