/*
 * Exposes the WordPress sites and their riroraz profiles as API procedures. Each validates its
 * input, if it takes any, and hands the context's config to a function that does the work, so no
 * state is kept here.
 */
import { z } from "zod";
import { wordpressSiteSchema } from "../../../common/records/wordpress-site.js";
import type { AgentsContext } from "../../agents/context.js";
import { beganSchema } from "../../lib/edits/began.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { cloudSitesTarget } from "./sites-target.js";
import {
  listForPage,
  removeWordpressSite,
  rirorazStatus,
  saveWordpressSite,
  syncRiroraz,
} from "./wordpress-sites.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

/**
 * Upsert separates `began` from the site's own fields, so it reaches the save as an argument of
 * its own and not as part of the entry.
 */
export const sitesRouter = router({
  /** Whether the team shares one list of sites. Otherwise this machine has its own. */
  backend: procedure.query(({ ctx }) => ({ cloud: cloudSitesTarget(ctx.config) !== null })),
  list: procedure.query(({ ctx }) => listForPage(ctx.config)),
  upsert: procedure
    .input(wordpressSiteSchema.extend({ began: beganSchema }))
    .mutation(({ ctx, input: { began, ...site } }) => saveWordpressSite(ctx.config, site, began)),
  remove: procedure
    .input(z.object({ id: z.string() }))
    .mutation(({ ctx, input }) => removeWordpressSite(ctx.config, input.id)),
  rirorazStatus: procedure.query(({ ctx }) => rirorazStatus(ctx.config)),
  syncRiroraz: procedure.mutation(({ ctx }) => syncRiroraz(ctx.config)),
});
