/*
 * Checks the input of project requests with zod and passes it on to functions in other modules,
 * which do the work. Input is parsed before a handler runs, so handlers receive it with trimming
 * and defaults already applied. The small schemas at the top are shared, so changing one changes
 * what several procedures accept. Some handlers also get `ctx`, while others, such as
 * `browseFolder`, get only the input.
 */
import { z } from "zod";
import { typedAddress } from "../../../common/typed-address.js";
import { runProcedures } from "../../agents/dev-server/run-procedures.js";
import { beganSchema } from "../../lib/edits/began.js";
import { damagedProjects } from "../../store/projects/project-metas.js";
import { projectSlug } from "../../store/projects/project-slug.js";
import { procedure, router } from "../procedures.js";
import { browseFolder, checkLocalRepo, createFolderOnDisk } from "./browse.js";
import { reclaimBrainConflicts, scanBrainConflicts } from "./clean-up/brain-conflicts.js";
import { reclaimStaleBranches, scanStaleGit } from "./clean-up/stale-branches.js";
import { cloudProcedures } from "./cloud/procedures.js";
import * as folders from "./folders.js";
import { listProjectBranches } from "./git-views/branches.js";
import { checkoutBranch } from "./git-views/checkout-branch.js";
import { commitDiff, projectHistoryStats, projectLog } from "./git-views/history.js";
import { openPullRequests } from "./git-views/pull-requests.js";
import { workingChanges } from "./git-views/status.js";
import { enhanceClaudeMd, readClaudeMd, writeClaudeMd } from "./instructions-file.js";
import { metaPatchSchema } from "./meta-input.js";
import { activeSessions } from "./overviews/active-sessions.js";
import { boardStats } from "./overviews/board-stats.js";
import { globalInbox } from "./overviews/global-inbox.js";
import { releaseVersions } from "./overviews/release-versions.js";
import * as projects from "./projects.js";
import { removeProject } from "./remove-project.js";
import { projectShape, setRepoBaseRefs, suggestRepos } from "./repositories.js";
import { startSiteWork } from "./site-work/start-site-work.js";

/**
 * Serves alone where the slug is the whole input, and as the base for `extend` elsewhere. `extend`
 * returns a new schema, so a field added for one procedure doesn't reach the others. `updateMeta`
 * works the other way round: it spreads this shape over the patch schema, so this `slug` rule wins
 * if both have that field.
 */
const project = z.object({ slug: projectSlug });
/**
 * Refuses "" before a handler is called. Projects, folders and new directories on disk share this
 * rule, so a stricter one would affect them all.
 */
const name = z.string().min(1);
/**
 * Null is a valid value, but a missing field is an error: `moveFolder` accepts `newParentId: null`
 * and refuses input without `newParentId`. Only `createFolder` adds `optional()`, so its handler
 * can get a string, null or undefined.
 */
const folderId = z.string().nullable();
/**
 * Accepts 0, 1, 2 and so on, and refuses -1 and 1.5. There is no upper limit here, so a handler
 * can get a number beyond the end of its list, or undefined if the field is left out.
 */
const position = z.number().int().min(0).optional();
/**
 * Also accepts `{}`. The new `repoBaseRefs` and the optional `began` both use it, so the two have
 * the same shape.
 */
const baseRefs = z.record(z.string(), z.string());
/**
 * `prefault` inserts `{}` before parsing, so a request without input still gets the inner default
 * and becomes `{ minAgeDays: 7 }`. `default({})` would return `{}` unparsed, without an age. 0 and
 * 2.5 are refused. The scan and the reclaim share this schema, so that the same input means the
 * same age for both.
 */
const age = z.object({ minAgeDays: z.number().int().min(1).default(7) }).prefault({});

/**
 * The keys are the names that clients call, so renaming one breaks its callers. Their order
 * matters around the two spreads: a procedure in `runProcedures` or `cloudProcedures` replaces one
 * of the same name above it, and is itself replaced by one below. In the reorder procedures, an
 * empty list or a repeated id passes the schema and reaches the handler.
 */
export const projectRouter = router({
  list: procedure.query(({ ctx }) => projects.listProjects(ctx)),
  damaged: procedure.query(() => damagedProjects()),
  get: procedure.input(project).query(({ ctx, input }) => projects.getProject(ctx, input)),
  localStatus: procedure.input(project).query(({ ctx, input }) => projects.localStatus(ctx, input)),
  history: procedure.input(project).query(({ input }) => projects.projectHistory(input)),
  suggestDocKeywords: procedure
    .input(project)
    .query(({ ctx, input }) => projects.suggestDocKeywords(ctx, input)),
  rename: procedure
    .input(project.extend({ name }))
    .mutation(({ ctx, input }) => projects.renameProject(ctx, input)),
  updateMeta: procedure
    .input(metaPatchSchema.extend({ ...project.shape, began: beganSchema }))
    .mutation(({ ctx, input }) => projects.updateProjectMeta(ctx, input)),
  remove: procedure.input(project).mutation(({ ctx, input }) => removeProject(ctx, input)),
  startSiteWork: procedure
    .input(
      project.extend({ folder: z.string().trim().min(1), siteUrl: typedAddress, loginUrl: typedAddress }),
    )
    .mutation(({ ctx, input }) => startSiteWork(ctx, input)),

  listFolders: procedure.query(({ ctx }) => ctx.folderStore.list()),
  createFolder: procedure
    .input(z.object({ name, parentId: folderId.optional() }))
    .mutation(({ ctx, input }) => folders.createFolder(ctx, input)),
  renameFolder: procedure
    .input(z.object({ id: z.string(), name }))
    .mutation(({ ctx, input }) => folders.renameFolder(ctx, input)),
  moveFolder: procedure
    .input(z.object({ id: z.string(), newParentId: folderId, position }))
    .mutation(({ ctx, input }) => folders.moveFolder(ctx, input)),
  deleteFolder: procedure
    .input(z.object({ id: z.string() }))
    .mutation(({ ctx, input }) => folders.deleteFolder(ctx, input)),
  setProjectFolder: procedure
    .input(project.extend({ folderId, position }))
    .mutation(({ ctx, input }) => folders.setProjectFolder(ctx, input)),
  reorderProjects: procedure
    .input(z.object({ parentFolderId: folderId, projectIds: z.array(z.string()) }))
    .mutation(({ ctx, input }) => folders.reorderProjects(ctx, input)),
  reorderFolders: procedure
    .input(z.object({ parentId: folderId, folderIds: z.array(z.string()) }))
    .mutation(({ ctx, input }) => folders.reorderFolders(ctx, input)),

  browse: procedure
    .input(z.object({ path: z.string().optional(), includeHidden: z.boolean().optional() }).default({}))
    .query(({ input }) => browseFolder(input)),
  createDir: procedure
    .input(z.object({ parent: z.string(), name }))
    .mutation(({ input }) => createFolderOnDisk(input)),
  checkLocalRepo: procedure.input(z.object({ path: z.string() })).query(({ input }) => checkLocalRepo(input)),

  readClaudeMd: procedure.input(project).query(({ ctx, input }) => readClaudeMd(ctx, input)),
  writeClaudeMd: procedure
    .input(project.extend({ content: z.string(), began: z.string().optional() }))
    .mutation(({ ctx, input }) => writeClaudeMd(ctx, input)),
  enhanceClaudeMd: procedure
    .input(project.extend({ content: z.string() }))
    .mutation(({ ctx, input }) => enhanceClaudeMd(ctx, input)),

  repoShape: procedure.input(project).query(({ ctx, input }) => projectShape(ctx, input)),
  setRepoBaseRefs: procedure
    .input(project.extend({ repoBaseRefs: baseRefs, began: baseRefs.optional() }))
    .mutation(({ ctx, input }) => setRepoBaseRefs(ctx, input)),
  suggestRepos: procedure
    .input(project.extend({ prompt: z.string() }))
    .mutation(({ ctx, input }) => suggestRepos(ctx, input)),

  branches: procedure.input(project).query(({ ctx, input }) => listProjectBranches(ctx, input)),
  gitLog: procedure
    .input(project.extend({ branch: z.string().optional(), limit: z.number().optional() }))
    .query(({ ctx, input }) => projectLog(ctx, input)),
  gitStats: procedure
    .input(project.extend({ repo: z.string().optional() }))
    .query(({ ctx, input }) => projectHistoryStats(ctx, input)),
  gitDiff: procedure
    .input(project.extend({ commitHash: z.string() }))
    .query(({ ctx, input }) => commitDiff(ctx, input)),
  gitStatus: procedure.input(project).query(({ ctx, input }) => workingChanges(ctx, input)),
  gitOpenPRs: procedure.input(project).query(({ ctx, input }) => openPullRequests(ctx, input)),
  checkoutBranch: procedure
    .input(project.extend({ branch: z.string(), stashFirst: z.boolean().optional() }))
    .mutation(({ ctx, input }) => checkoutBranch(ctx, input)),

  ...runProcedures,
  ...cloudProcedures,

  activeSessions: procedure.query(({ ctx }) => activeSessions(ctx)),
  globalInbox: procedure.query(({ ctx }) => globalInbox(ctx)),
  stats: procedure.query(({ ctx }) => boardStats(ctx)),
  releaseVersions: procedure.query(({ ctx }) => releaseVersions(ctx)),

  scanStaleGit: procedure.query(({ ctx }) => scanStaleGit(ctx)),
  reclaimStaleBranches: procedure.mutation(({ ctx }) => reclaimStaleBranches(ctx)),
  scanBrainConflicts: procedure.input(age).query(({ ctx, input }) => scanBrainConflicts(ctx, input)),
  reclaimBrainConflicts: procedure.input(age).mutation(({ ctx, input }) => reclaimBrainConflicts(ctx, input)),
});
