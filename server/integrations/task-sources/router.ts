/*
 * Exposes the integrations as procedures that check their input and hand it, with the context, to
 * the functions that do the work. The input schemas build on one another: a project, then a
 * provider in it, then one task of that provider. Imports add the card settings.
 */
import { z } from "zod";
import { effortSchema, isolationSchema, linkedTaskSchema } from "../../../common/records/board.js";
import { projectSlug } from "../../store/projects/project-slug.js";
import { procedure, router } from "../procedures.js";
import { importTasks } from "./import-tasks.js";
import { readiness } from "./readiness.js";
import * as sources from "./source-procedures.js";

const project = z.object({ slug: projectSlug });
/**
 * Takes the providers from the card's link schema, so the two can't drift apart.
 */
const source = project.extend({ provider: linkedTaskSchema.shape.provider });
const task = source.extend({ id: z.string() });
/**
 * Accepts a missing value but not null, unlike the `nullish` fields of `setTaskSources`.
 */
const text = z.string().optional();
const texts = z.array(z.string()).optional();
const flag = z.boolean().optional();

/** Settings for the imported cards. */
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

/**
 * `listRepos` names its two providers itself, because Teamwork has no repositories to list.
 * `importTasks` needs at least one id, and `enhance` is true unless the caller turns it off.
 */
export const integrationsRouter = router({
  readiness: procedure.query(({ ctx }) => readiness(ctx)),
  detectRemote: procedure.input(project).query(({ ctx, input }) => sources.detectRemote(ctx, input)),
  setTaskSources: procedure
    .input(project.extend({ githubRepo: z.string().nullish(), gitlabProject: z.string().nullish() }))
    .mutation(({ ctx, input }) => sources.setTaskSources(ctx, input)),

  listRepos: procedure
    .input(z.object({ provider: z.enum(["github", "gitlab"]) }))
    .query(({ ctx, input }) => sources.listRepos(ctx, input)),
  listIssues: procedure.input(source).query(({ ctx, input }) => sources.listIssues(ctx, input)),
  getTask: procedure.input(task).query(({ ctx, input }) => sources.getTask(ctx, input)),
  prepareLinkedTask: procedure
    .input(task)
    .mutation(({ ctx, input }) => sources.prepareLinkedTask(ctx, input)),
  importTasks: procedure
    .input(
      source.extend({
        ids: z.array(z.string()).min(1),
        columnId: text,
        enhance: z.boolean().default(true),
        defaults: cardDefaults.optional(),
      }),
    )
    .mutation(({ ctx, input }) => importTasks(ctx, input)),
});
