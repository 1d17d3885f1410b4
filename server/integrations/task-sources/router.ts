import { z } from "zod";
import { effortSchema, isolationSchema, linkedTaskSchema } from "../../../common/records/board.js";
import type { SourceTask } from "../../agents/context.js";
import { procedure, router } from "../procedures.js";
import * as sources from "./source-procedures.js";

const project = z.object({ slug: z.string() });
const source = project.extend({ provider: linkedTaskSchema.shape.provider });
const task = source.extend({ id: z.string() });
const text = z.string().optional();
const texts = z.array(z.string()).optional();
const flag = z.boolean().optional();

/** What the imported cards start with. */
const cardDefaults = z.object({
  isolation: isolationSchema.optional(),
  baseRef: text,
  autoReview: flag,
  autoCommit: flag,
  dangerouslySkipPermissions: flag,
  effort: effortSchema.optional(),
  model: text,
  agent: text,
  skills: texts,
  preCommands: texts,
  mcps: texts,
});

export const integrationsRouter = router({
  detectRemote: procedure.input(project).query(() => sources.detectRemote()),
  setTaskSources: procedure
    .input(project.extend({ githubRepo: z.string().nullish(), gitlabProject: z.string().nullish() }))
    .mutation(({ ctx, input }) => sources.setTaskSources(ctx, input)),

  listRepos: procedure
    .input(z.object({ provider: z.enum(["github", "gitlab"]) }))
    .query(({ input }): Promise<sources.RepoListing> => sources.turnedOff(input)),
  listIssues: procedure
    .input(source)
    .query(({ input }): Promise<sources.TaskListing> => sources.turnedOff(input)),
  getTask: procedure.input(task).query(({ input }): Promise<SourceTask | null> => sources.turnedOff(input)),
  prepareLinkedTask: procedure
    .input(task)
    .mutation(({ input }): Promise<sources.PreparedTask> => sources.turnedOff(input)),
  importTasks: procedure
    .input(
      source.extend({
        ids: z.array(z.string()).min(1),
        columnId: text,
        enhance: z.boolean().default(true),
        defaults: cardDefaults.optional(),
      }),
    )
    .mutation(({ input }): Promise<sources.ImportedTasks> => sources.turnedOff(input)),
});
