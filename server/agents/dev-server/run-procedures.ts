import { z } from "zod";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { RpcError } from "../../lib/rpc-error.js";
import { projectSlug } from "../../store/projects/project-slug.js";
import { requireProject } from "../../store/projects/require-project.js";
import type { AgentsContext } from "../context.js";
import { type ProjectRunState, projectRuns } from "./dev-server-runs.js";

type Context = Pick<AgentsContext, "registry">;

async function startRun(
  ctx: Context,
  { slug, branch }: { slug: string; branch: string },
): Promise<ProjectRunState> {
  const { repoPath } = await requireProject(ctx, slug);
  if (!repoPath) {
    throw new RpcError("BAD_REQUEST", "This project has no repository path, so there is nothing to run.");
  }
  return projectRuns.start({ projectId: slug, repoPath, branch });
}

const { procedure } = createProcedureKit<AgentsContext>();
const project = z.object({ slug: projectSlug });

/** The `project` procedures for the dev server. */
export const runProcedures = {
  runStart: procedure
    .input(project.extend({ branch: z.string().min(1) }))
    .mutation(({ ctx, input }) => startRun(ctx, input)),
  runStop: procedure.input(project).mutation(({ input }) => projectRuns.stop(input.slug)),
  runStatus: procedure.input(project).query(({ input }) => projectRuns.get(input.slug)),
};
