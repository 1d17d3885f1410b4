/*
 * Maps the studio's remote calls to the functions that do the work. Each input is parsed by a
 * schema first, then the handler passes it on, in many cases with the context or its config. Calls
 * that go to the studio service itself get their client from `requireStudio` on each request, so a
 * changed configuration counts from the next call and a missing studio is reported as an error.
 */
import { z } from "zod";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import type { SitesContext } from "../context.js";
import { cardForDesign, designIdForCard, reviewIdentity } from "./card-design.js";
import { deployToWordpress } from "./deploy-to-wordpress.js";
import { checkDeployAgain, studioDeploys } from "./follow-deploys.js";
import { commitPageEdit } from "./page-edit.js";
import { latestPublish, publishExport } from "./publish-export.js";
import { republishDesign } from "./republish-design.js";
import { agentRequestSchema, askStudioAgent } from "./studio-agent.js";
import { derivePrompt, requireStudio } from "./studio-client.js";
import { editorBase, studioStatus } from "./studio-status.js";

/**
 * Both come from one kit, so the handlers below see their `ctx` typed as `SitesContext`.
 */
const { router, procedure } = createProcedureKit<SitesContext>();

/**
 * Refuses empty strings, so handlers needn't check ids for them. A string of spaces still passes.
 */
const text = z.string().min(1);
/**
 * The shared base of the inputs about one design. Procedures that need more fields extend it, so
 * `designId` has the same rule throughout.
 */
const design = z.object({ designId: text });

/**
 * Handlers get the parsed input with defaults filled in: `args` is {} and `mode` is "deploy" when
 * the caller leaves them out. Queries read, while mutations start jobs, commit, publish or deploy.
 */
export const studioRouter = router({
  status: procedure.query(({ ctx }) => studioStatus(ctx.config)),
  editorBase: procedure.query(({ ctx }) => editorBase(ctx.config)),

  manifest: procedure.query(({ ctx }) => requireStudio(ctx.config).manifest()),
  generate: procedure
    .input(z.object({ cartridgeId: text, args: z.record(z.string(), z.unknown()).default({}) }))
    .mutation(({ ctx, input }) => requireStudio(ctx.config).createJob(input.cartridgeId, input.args)),
  jobStatus: procedure
    .input(z.object({ jobId: text }))
    .query(({ ctx, input }) => requireStudio(ctx.config).jobStatus(input.jobId)),
  derivePrompt: procedure
    .input(z.object({ blog: text }))
    .mutation(({ ctx, input }) => derivePrompt(requireStudio(ctx.config), input.blog)),
  agent: procedure.input(agentRequestSchema).mutation(({ ctx, input }) => askStudioAgent(ctx, input)),

  designIdForCard: procedure
    .input(z.object({ cardId: text }))
    .query(({ ctx, input }) => designIdForCard(ctx, input)),
  cardForDesign: procedure.input(design).query(({ ctx, input }) => cardForDesign(ctx, input)),
  reviewIdentity: procedure.input(design).query(({ ctx, input }) => reviewIdentity(ctx, input)),

  commitPageEdit: procedure
    .input(design.extend({ selector: text, page: text.optional(), files: z.array(text).min(1) }))
    .mutation(({ input }) => commitPageEdit(input)),
  republishDesign: procedure.input(design).mutation(({ ctx, input }) => republishDesign(ctx, input)),
  publishExport: procedure
    .input(design.extend({ dir: text }))
    .mutation(({ ctx, input }) => publishExport(ctx, input)),
  latestPublish: procedure.input(design).query(({ input }) => latestPublish(input)),
  deployToWordpress: procedure
    .input(
      design.extend({
        wpSiteId: text,
        mode: z.enum(["deploy", "update"]).default("deploy"),
        publishUrl: z.url().optional(),
        isOlderWanted: z.boolean().optional(),
      }),
    )
    .mutation(({ ctx, input }) => deployToWordpress(ctx, input)),
  checkDeployAgain: procedure
    .input(design.extend({ cardId: text }))
    .mutation(({ ctx, input }) => checkDeployAgain(ctx, input)),
  deploys: procedure.input(design).query(({ ctx, input }) => studioDeploys(ctx, input)),
});
