import { z } from "zod";
import type { AgentsContext } from "../agents/context.js";
import { createProcedureKit } from "../lib/procedure-kit.js";
import { brainLogAccess } from "./brain/log-access.js";
import { listBrainLoads } from "./brain-load/list-profiles.js";
import { listOrganizations, useOrganization } from "./identity/organizations.js";
import * as scope from "./scope/scope-procedures.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

const name = z.string().min(1);
const project = z.object({ slug: z.string() });
const card = project.extend({ cardId: name });

export { memoryRouter } from "./memory/router.js";

export const organizationsRouter = router({
  list: procedure.query(({ ctx }) => listOrganizations(ctx)),
  use: procedure
    .input(z.object({ organization: z.uuid().nullable() }))
    .mutation(({ input }) => useOrganization(input)),
});

export const sowRouter = router({
  get: procedure.input(project).query(({ ctx, input }) => scope.getScope(ctx, input)),
  cardScope: procedure.input(card).query(({ ctx, input }) => scope.cardScope(ctx, input)),
  boardScope: procedure.input(project).query(({ ctx, input }) => scope.boardScope(ctx, input)),
  link: procedure
    .input(
      project.extend({
        itemId: name,
        kind: z.enum(["card", "commit", "pr"]),
        ref: name,
        title: z.string(),
        source: z.enum(["match", "manual", "flag", "carry"]),
      }),
    )
    .mutation(({ ctx, input }) => scope.linkToScope(ctx, input)),
  dismissSuggestion: procedure.input(card).mutation(({ ctx, input }) => scope.dismissSuggestion(ctx, input)),
});

export { docsRouter } from "./docs/router.js";
export { insightsRouter } from "./insights/router.js";
export { adminUsersRouter, usageRouter } from "./usage/router.js";

export const brainLoadRouter = router({
  list: procedure.query(() => listBrainLoads()),
});

export const brainLogRouter = router({
  access: procedure.query(() => brainLogAccess()),
});
