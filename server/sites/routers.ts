import { z } from "zod";
import type { AgentsContext } from "../agents/context.js";
import { createProcedureKit } from "../lib/procedure-kit.js";
import { setReviewPassword } from "./reviews/review-password.js";
import * as reviews from "./reviews/review-procedures.js";
import { teamTemplateSchema } from "./templates/team-template.js";
import * as templates from "./templates/team-templates.js";

export { deployRouter } from "./deploy/router.js";
export { notifyRouter } from "./notify/router.js";
export { dnaGitRouter } from "./repo/router.js";
export { studioRouter } from "./studio/router.js";
export { sitesRouter } from "./wordpress/router.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

const name = z.string().min(1);
const text = z.string();
const design = z.object({ projectSlug: text, designCardId: text, version: z.number().int() });
const state = z.enum(["active", "resolved"]);
const place = z.object({
  x: z.number().optional(),
  y: z.number().optional(),
  selector: text.optional(),
  elementText: text.optional(),
});

export const reviewRouter = router({
  setPassword: procedure
    .input(z.object({ slug: text, password: text.nullable() }))
    .mutation(({ ctx, input }) => setReviewPassword(ctx, input)),
  comments: procedure.input(design).query(() => reviews.listReviewComments()),
  inbox: procedure
    .input(z.object({ status: z.enum(["active", "resolved", "all"]).optional() }).optional())
    .query(() => reviews.listReviewComments()),
  reply: procedure
    .input(
      design.extend({
        clientSlug: text,
        body: text,
        threadRootId: text.optional(),
        loc: place.optional(),
        pageUrl: text.optional(),
      }),
    )
    .mutation(({ ctx }) => reviews.refuseReviewChange(ctx)),
  resolveThread: procedure
    .input(design.extend({ id: text, status: state }))
    .mutation(({ ctx }) => reviews.refuseReviewChange(ctx)),
  takeDown: procedure.input(z.object({ id: name })).mutation(({ ctx }) => reviews.refuseReviewChange(ctx)),
  removeFile: procedure
    .input(z.object({ id: z.uuid() }))
    .mutation(({ ctx }) => reviews.refuseReviewChange(ctx)),
  applyThreads: procedure
    .input(design.extend({ threadIds: z.array(text).min(1) }))
    .mutation(({ input }) => reviews.applyThreads(input)),
});

export const reviewSitesRouter = router({
  list: procedure.query(() => reviews.listReviewSites()),
});

export const teamTemplatesRouter = router({
  list: procedure.query(({ ctx }) => templates.listTeamTemplates(ctx)),
  create: procedure
    .input(teamTemplateSchema)
    .mutation(({ ctx, input }) => templates.createTeamTemplate(ctx, input)),
  update: procedure
    .input(teamTemplateSchema.partial().extend({ id: text }))
    .mutation(({ ctx, input }) => templates.updateTeamTemplate(ctx, input)),
  remove: procedure
    .input(z.object({ id: text }))
    .mutation(({ ctx, input }) => templates.removeTeamTemplate(ctx, input)),
  seedBuiltins: procedure.mutation(({ ctx }) => templates.seedBuiltinTemplates(ctx)),
});
