/*
 * Exposes the Google Ads functions to the client. Each procedure checks its input with zod and
 * hands it on, so the logic is in the imported functions. Those that work on an account or an item
 * also get the context, while the lists, the sign-in and the run status do without it. A run is
 * followed by asking `review` for its job id.
 */
import { z } from "zod";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import type { CoworkContext } from "../context.js";
import { runStatus } from "../items/tracked-run.js";
import { listAccounts, listIdentities } from "./accounts/cached-lists.js";
import {
  adsTeamPlan,
  auditAccount,
  draftEmail,
  signIn,
  startBuild,
  startReview,
  startSetup,
} from "./procedures.js";

const { router, procedure } = createProcedureKit<CoworkContext>();

const LOST_RUN = "That review is no longer running — the server restarted. Start it again.";

/**
 * Also used for ids, the brief and the recipient. It refuses an empty string, but a single space
 * passes.
 */
const name = z.string().min(1);
const text = z.string().optional();
/**
 * Checks the shape only, so a month 13 passes. `runAdsReview` tests the range itself.
 */
const day = z.string().regex(/^\d{4}-\d{2}-\d{2}$/);
/**
 * Selects one of the Google accounts signed in to the same browser; it ends up as `authuser` in
 * the address.
 */
const authUser = z.number().int().min(0).max(9).default(0);
const refresh = z.boolean().default(false);
const itemId = z.object({ itemId: name });
/**
 * Null has to be sent explicitly for an unknown figure. Only `difficulty`, which adds
 * `optional()`, may be left out.
 */
const figure = z.number().nullable();
const account = z.object({ accountId: name, accountName: z.string().default(""), authUser });

/**
 * When the input of a list is left out entirely, its defaults don't apply and the function
 * receives undefined. Budgets and targets in `startSetup` are free text, not numbers.
 */
export const adsRouter = router({
  accounts: procedure
    .input(z.object({ refresh, authUser }).optional())
    .query(({ input }) => listAccounts(input)),
  identities: procedure.input(z.object({ refresh }).optional()).query(({ input }) => listIdentities(input)),
  signIn: procedure.mutation(() => signIn()),
  auditConversions: procedure.input(account).mutation(({ ctx, input }) => auditAccount(ctx, input)),
  startReview: procedure
    .input(account.extend({ start: day, end: day, focus: text }))
    .mutation(({ ctx, input }) => startReview(ctx, input)),
  startSetup: procedure
    .input(
      account.extend({
        brief: name,
        site: text,
        dailyBudget: text,
        monthlyBudget: text,
        targetKeywords: text,
        competitors: text,
        averageOrderValue: text,
        targetCpa: text,
        keywordData: z
          .array(
            z.object({
              keyword: z.string(),
              volume: figure,
              cpc: figure,
              difficulty: figure.optional(),
              organicPosition: figure,
              bucket: z.string(),
            }),
          )
          .optional(),
      }),
    )
    .mutation(({ ctx, input }) => startSetup(ctx, input)),
  startBuild: procedure.input(itemId).mutation(({ ctx, input }) => startBuild(ctx, input)),
  adsTeamPlan: procedure.input(itemId).query(({ ctx, input }) => adsTeamPlan(ctx, input)),
  draftEmail: procedure
    .input(itemId.extend({ to: name }))
    .mutation(({ ctx, input }) => draftEmail(ctx, input)),
  /** Returns the status of any run in Google Ads, not only of reviews. */
  review: procedure.input(z.object({ jobId: name })).query(({ input }) => runStatus(input.jobId, LOST_RUN)),
});
