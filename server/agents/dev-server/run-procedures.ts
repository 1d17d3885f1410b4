import { z } from "zod";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { RpcError } from "../../lib/rpc-error.js";
import { requireProject } from "../../store/projects/require-project.js";
import type { AgentsContext } from "../context.js";
import { slugOf } from "../session/card-session.js";
import { type ProjectRunState, projectRuns } from "./dev-server-runs.js";

type Context = Pick<AgentsContext, "registry">;

async function startRun(
  ctx: Context,
  { slug: key, branch }: { slug: string; branch: string },
): Promise<ProjectRunState> {
  const { repoPath } = await requireProject(ctx, key);
  if (!repoPath) {
    throw new RpcError("BAD_REQUEST", "This project has no repository path, so there is nothing to run.");
  }
  return projectRuns.start({ projectId: await slugOf(ctx, key), repoPath, branch });
}

const { procedure } = createProcedureKit<AgentsContext>();
const project = z.object({ slug: z.string() });

/** Part of the `project` procedures. */
export const runProcedures = {
  runStart: procedure
    .input(project.extend({ branch: z.string().min(1) }))
    .mutation(({ ctx, input }) => startRun(ctx, input)),
  runStop: procedure
    .input(project)
    .mutation(async ({ ctx, input }) => projectRuns.stop(await slugOf(ctx, input.slug))),
  runStatus: procedure
    .input(project)
    .query(async ({ ctx, input }) => projectRuns.get(await slugOf(ctx, input.slug))),
};
