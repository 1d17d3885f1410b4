/*
 * Maps the API's calls onto functions in procedures.js: reads are queries, changes are mutations,
 * and this layer holds no logic of its own. Where a call takes input, a schema checks it before
 * the function gets it. The estimate gets a whole profile in its input instead of a slug, so it
 * doesn't depend on a saved setup.
 */
import { z } from "zod";
import { brainLoadProfileSchema, clientSlugSchema } from "../../../common/records/brain-load.js";
import type { AgentsContext } from "../../agents/context.js";
import { beganSchema } from "../../lib/edits/began.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import * as load from "./procedures.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

const ofClient = procedure.input(z.object({ clientSlug: clientSlugSchema }));
/**
 * Builds on ofClient, so a call about a run needs the client's slug together with a non-empty run
 * ID.
 */
const ofRun = ofClient.input(z.object({ runId: z.string().min(1) }));

export const brainLoadRouter = router({
  list: procedure.query(({ ctx }) => load.listBrainLoads(ctx)),
  running: procedure.query(() => load.listRunning()),
  save: procedure
    .input(brainLoadProfileSchema.extend({ projects: z.array(z.string()), began: beganSchema }))
    .mutation(({ ctx, input }) => load.saveSetup(ctx, input)),
  estimate: procedure
    .input(z.object({ config: brainLoadProfileSchema }))
    .query(({ ctx, input, signal }) => load.estimateRun(ctx, input, signal)),
  syncNow: ofClient.mutation(({ ctx, input }) => load.syncNow(ctx, input)),
  job: procedure.input(z.object({ jobId: z.string() })).query(({ ctx, input }) => load.findJob(ctx, input)),
  runs: ofClient.query(({ ctx, input }) => load.listRuns(ctx, input)),
  runDetail: ofRun.query(({ ctx, input }) => load.runDetail(ctx, input)),
  undo: ofRun.mutation(({ ctx, input }) => load.undoRun(ctx, input)),
  reload: ofRun.mutation(({ ctx, input }) => load.reloadRun(ctx, input)),
  remove: ofClient.mutation(({ ctx, input }) => load.removeSetup(ctx, input)),
});
