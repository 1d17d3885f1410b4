import { z } from "zod";
import type { AgentsContext } from "../../agents/context.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { projectSlug } from "../../store/projects/project-slug.js";
import { branchDetail } from "./branch-report.js";
import { fileDiff } from "./file-diff.js";
import { SUGGESTION_STATES } from "./insights-client.js";
import { removeWorktree } from "./remove-worktree.js";
import * as suggestions from "./suggestions.js";
import { worktreeDetail } from "./worktree-report.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

const filled = z.string().min(1);
const onPath = procedure.input(z.object({ path: filled }));

export const insightsRouter = router({
  spend: procedure.query(({ ctx }) => suggestions.spend(ctx)),
  suggestions: procedure.query(({ ctx }) => suggestions.listSuggestions(ctx)),
  setSuggestionState: procedure
    .input(z.object({ id: filled, state: z.enum(SUGGESTION_STATES) }))
    .mutation(({ ctx, input }) => suggestions.setSuggestionState(ctx, input)),
  worktreeDetail: onPath.query(({ input }) => worktreeDetail(input)),
  createTaskFrom: procedure
    .input(
      z.object({ suggestionId: filled, slug: filled.pipe(projectSlug), title: filled, body: z.string() }),
    )
    .mutation(({ ctx, input }) => suggestions.createTaskFrom(ctx, input)),
  branchDetail: procedure
    .input(z.object({ dir: filled, names: z.array(z.string()).max(60) }))
    .query(({ input }) => branchDetail(input)),
  fileDiff: procedure.input(z.object({ dir: filled, file: filled })).query(({ input }) => fileDiff(input)),
  removeWorktree: onPath.mutation(({ ctx, input }) => removeWorktree(ctx, input)),
  recordSpend: procedure
    .input(
      z.object({
        provider: filled,
        period: z.string().regex(/^\d{4}-(?:0[1-9]|1[0-2])$/, "period must be YYYY-MM"),
        amountUsd: z.number().min(0),
      }),
    )
    .mutation(({ ctx, input }) => suggestions.recordSpend(ctx, input)),
});
