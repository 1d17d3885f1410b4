/*
 * Defines which deploy requests the page can make and checks their input before a procedure sees
 * it. Reads are queries and changes are mutations. The small schemas at the top are shared, so a
 * changed limit applies to each request that uses it. Most requests go to the deploy procedures,
 * while the two about sign-off go to their own module.
 */
import { z } from "zod";
import { DEPLOY_ENVIRONMENTS } from "../../../common/deploy/records.js";
import { MAX_SIGN_OFF_LIST } from "../../../common/field-limits.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import type { SitesContext } from "../context.js";
import * as deploy from "./procedures.js";
import { rejectForms, signOffStep } from "./sign-off/procedures.js";

const { router, procedure } = createProcedureKit<SitesContext>();

const id = z.string().min(1).max(100);
/**
 * Unlike `id`, this accepts an empty string.
 */
const short = z.string().max(100);
/**
 * Limits the length only. An empty string passes, and `access` treats it as no domain.
 */
const host = z.string().max(253);
const environment = z.enum(DEPLOY_ENVIRONMENTS);
/**
 * Trims before it checks the length, so a text of spaces alone is refused.
 */
const words = z.string().trim().min(1).max(500);
const site = z.object({ siteId: id });
const run = z.object({ runId: id });
/**
 * For requests that must name a step. `runNext` has its own `idx`, which may be left out to let
 * any step run.
 */
const step = run.extend({ idx: z.number().int().min(0).max(100) });

const MAX_FIELDS = 20;
const MAX_FIELD = 2_000;
/**
 * These fields hold whole lists as JSON text, so they may be longer than `MAX_FIELD`. A new list
 * field has to be added here, or long lists are refused.
 */
const LIST_FIELDS = ["redirects", "forms"];

/**
 * Checks the fields of a sign-off in two stages: `MAX_SIGN_OFF_LIST` applies to each value, then
 * `MAX_FIELD` to those not in `LIST_FIELDS`. For example, 2,001 characters are too many for a
 * field named "note", but "forms" may have them if the list limit allows it.
 */
const fields = z
  .record(z.string().max(64), z.string().max(MAX_SIGN_OFF_LIST))
  .refine((given) => Object.keys(given).length <= MAX_FIELDS, `At most ${MAX_FIELDS} fields.`)
  .refine(
    (given) =>
      Object.entries(given).every(([name, { length }]) => LIST_FIELDS.includes(name) || length <= MAX_FIELD),
    `A field holds at most ${MAX_FIELD} characters.`,
  );

/**
 * Zod drops keys that a schema doesn't name. `start` posts its input to the cloud as it is, so a
 * new option must be added to the schema here as well as to `StartInput`, or it is lost without an
 * error.
 */
export const deployRouter = router({
  targets: procedure.query(({ ctx }) => deploy.targets(ctx)),
  hosting: procedure
    .input(z.object({ siteId: id.optional() }).optional())
    .query(({ ctx, input }) => deploy.hosting(ctx, input?.siteId)),
  traffic: procedure.query(({ ctx }) => deploy.traffic(ctx)),
  mayDeploy: procedure.query(({ ctx }) => deploy.mayDeploy(ctx)),
  access: procedure
    .input(site.extend({ environment, domain: host.optional(), fresh: z.boolean().optional() }))
    .query(({ ctx, input }) => deploy.access(ctx, input)),
  rowAccess: procedure
    .input(z.object({ siteIds: z.array(id).max(500) }))
    .query(({ ctx, input }) => deploy.rowAccess(ctx, input.siteIds)),

  runs: procedure.input(site).query(({ ctx, input }) => deploy.runs(ctx, input.siteId)),
  run: procedure.input(run).query(({ ctx, input }) => deploy.run(ctx, input.runId)),
  activeRuns: procedure.query(({ ctx }) => deploy.activeRuns(ctx)),

  start: procedure
    .input(
      site.extend({
        playbook: z.enum(["hosting", "wordpress"]),
        environment,
        domain: host.optional(),
        aliases: z.array(host).max(10).optional(),
        targetId: short.optional(),
        options: z
          .object({
            hostChanges: z.boolean().optional(),
            tagIds: z.array(short).max(50).optional(),
            registryEntryId: short.optional(),
          })
          .optional(),
      }),
    )
    .mutation(({ ctx, input }) => deploy.start(ctx, input)),
  runNext: procedure
    .input(run.extend({ idx: z.number().int().min(0).optional() }))
    .mutation(({ ctx, input }) => deploy.runNext(ctx, input)),
  signOff: procedure
    .input(step.extend({ fields }))
    .mutation(({ ctx, input }) => signOffStep(ctx.config, input)),
  rejectForms: procedure
    .input(step.extend({ page: words }))
    .mutation(({ ctx, input }) => rejectForms(ctx.config, input)),
  skip: procedure.input(step.extend({ reason: words })).mutation(({ ctx, input }) => deploy.skip(ctx, input)),
  cancel: procedure.input(run).mutation(({ ctx, input }) => deploy.cancel(ctx, input.runId)),
  restore: procedure.input(site).mutation(({ ctx, input }) => deploy.restore(ctx, input.siteId)),
  retireHosting: procedure.input(site).mutation(({ ctx, input }) => deploy.retireHosting(ctx, input.siteId)),
});
