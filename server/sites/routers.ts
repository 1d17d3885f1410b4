/*
 * Defines the procedures for a team's shared templates and passes on the routers of the
 * neighbouring folders, so that they can all be imported from one place. A template procedure
 * checks its input with a schema and then hands it, with the context, to the function that does
 * the work.
 */
import { z } from "zod";
import type { AgentsContext } from "../agents/context.js";
import { beganSchema } from "../lib/edits/began.js";
import { createProcedureKit } from "../lib/procedure-kit.js";
import { teamTemplateSchema } from "./templates/team-template.js";
import * as templates from "./templates/team-templates.js";

export { deployRouter } from "./deploy/router.js";
export { notifyRouter } from "./notify/router.js";
export { dnaGitRouter } from "./repo/router.js";
export { reviewRouter, reviewSitesRouter } from "./reviews/router.js";
export { studioRouter } from "./studio/router.js";
export { sitesRouter } from "./wordpress/router.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

/**
 * Accepts any string, even an empty one or "..", so the template functions have to check ids
 * themselves.
 */
const text = z.string();
/**
 * For `update` all fields of a template are optional, but the id is required. A caller can
 * therefore send just the id and a new prompt.
 */
export const teamTemplatesRouter = router({
  list: procedure.query(({ ctx }) => templates.listTeamTemplates(ctx)),
  create: procedure
    .input(teamTemplateSchema)
    .mutation(({ ctx, input }) => templates.createTeamTemplate(ctx, input)),
  update: procedure
    .input(teamTemplateSchema.partial().extend({ id: text, began: beganSchema }))
    .mutation(({ ctx, input }) => templates.updateTeamTemplate(ctx, input)),
  remove: procedure
    .input(z.object({ id: text }))
    .mutation(({ ctx, input }) => templates.removeTeamTemplate(ctx, input)),
  seedBuiltins: procedure.mutation(({ ctx }) => templates.seedBuiltinTemplates(ctx)),
});
