/*
 * Connects the cloud-related calls of a client to the functions that carry them out. Each entry
 * checks its input with zod and then hands the context and the parsed input on, so the handlers
 * can rely on the shapes given here and no logic belongs in between. Mutations are for calls that
 * change something, queries for those that read. Defaults are filled in on the way: removeSkerrow
 * gets `apply: false` unless the client asks for more.
 */
import { z } from "zod";
import { projectSlug } from "../../../store/projects/project-slug.js";
import { procedure } from "../../procedures.js";
import { addProject } from "./add-project.js";
import { joinProject } from "./join-project.js";
import { disconnectProjectFromVoxbury, removeProjectFromVoxbury } from "./leave-cloud.js";
import { brainSyncStatus, removeSkerrow, skerrowStatus, syncBrainNow } from "./memory.js";
import { syncToVoxbury } from "./sync-project.js";
import { cloudMembers, cloudPageNote, cloudWhoami, quellanSettingsUrl } from "./team.js";
import { cloudGlobalInbox, cloudProjects, setSharedRepoUrl } from "./team-projects.js";

/**
 * The input that most procedures share. Those that need more extend it, so the rule for slugs is
 * the same for them. An empty slug already fails at min(1) and doesn't reach projectSlug. What the
 * handlers get is the output of projectSlug, not the raw text. `add` doesn't use it, because a new
 * project has no slug yet.
 */
const project = z.object({ slug: z.string().min(1).pipe(projectSlug) });

/** The procedures of the `project` router that have to do with the team cloud. */
export const cloudProcedures = {
  add: procedure
    .input(
      z.object({
        /** The project's folder. Empty for a client without code. */
        repoPath: z.string(),
        name: z.string().optional(),
        parentFolderId: z.string().nullish(),
        cloudSync: z.boolean().optional(),
      }),
    )
    .mutation(({ ctx, input }) => addProject(ctx, input)),
  syncToVoxbury: procedure
    .input(project.extend({ mergeBoards: z.boolean().optional() }))
    .mutation(({ ctx, input }) => syncToVoxbury(ctx, input)),
  removeProjectFromVoxbury: procedure
    .input(project)
    .mutation(({ ctx, input }) => removeProjectFromVoxbury(ctx, input)),
  disconnectProjectFromVoxbury: procedure
    .input(project)
    .mutation(({ ctx, input }) => disconnectProjectFromVoxbury(ctx, input)),
  joinProject: procedure
    .input(project.extend({ localPath: z.string(), clone: z.boolean().optional() }))
    .mutation(({ ctx, input }) => joinProject(ctx, input)),

  brainSyncStatus: procedure.input(project).query(({ ctx, input }) => brainSyncStatus(ctx, input)),
  syncBrainNow: procedure.input(project).mutation(({ ctx, input }) => syncBrainNow(ctx, input)),
  skerrowStatus: procedure.input(project).query(({ ctx, input }) => skerrowStatus(ctx, input)),
  removeSkerrow: procedure
    .input(project.extend({ apply: z.boolean().default(false) }))
    .mutation(({ ctx, input }) => removeSkerrow(ctx, input)),

  cloudWhoami: procedure.query(({ ctx }) => cloudWhoami(ctx)),
  cloudMembers: procedure.query(({ ctx }) => cloudMembers(ctx)),
  cloudPageNote: procedure.query(({ ctx }) => cloudPageNote(ctx)),
  quellanSettingsUrl: procedure.query(({ ctx }) => quellanSettingsUrl(ctx)),
  cloudProjects: procedure.query(({ ctx }) => cloudProjects(ctx)),
  setSharedRepoUrl: procedure
    .input(project.extend({ repoUrl: z.string() }))
    .mutation(({ ctx, input }) => setSharedRepoUrl(ctx, input)),
  cloudGlobalInbox: procedure.query(({ ctx }) => cloudGlobalInbox(ctx)),
};
