/*
 * Defines the router for organizations and re-exports the other routers of the cloud folder, so
 * that they can be imported from one place.
 */
import { z } from "zod";
import type { AgentsContext } from "../agents/context.js";
import { createProcedureKit } from "../lib/procedure-kit.js";
import { listOrganizations, useOrganization } from "./identity/organizations.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

export { memoryRouter } from "./memory/router.js";

/**
 * In `use`, null is a valid choice, but leaving the field out is an error, because the schema is
 * nullable and not optional.
 */
export const organizationsRouter = router({
  list: procedure.query(({ ctx }) => listOrganizations(ctx)),
  use: procedure
    .input(z.object({ organization: z.uuid().nullable() }))
    .mutation(({ input }) => useOrganization(input)),
});

export { brainLogRouter, brainRouter } from "./brain/router.js";
export { brainLoadRouter } from "./brain-load/router.js";
export { docsRouter } from "./docs/router.js";
export { insightsRouter } from "./insights/router.js";
export { sowRouter } from "./scope/router.js";
export { adminUsersRouter, usageRouter } from "./usage/router.js";
