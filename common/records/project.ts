import { z } from "zod";

export const cardDefaultsSchema = z.looseObject({
  baseRef: z.string().optional(),
  model: z.string().optional(),
  agent: z.string().optional(),
  effort: z.string().optional(),
  isolation: z.string().optional(),
  autoReview: z.boolean().optional(),
  autoCommit: z.boolean().optional(),
  planMode: z.boolean().optional(),
  skipPermissions: z.boolean().optional(),
  skerrow: z.boolean().optional(),
});
export type CardDefaults = z.infer<typeof cardDefaultsSchema>;

const text = z.string().optional();
const texts = z.array(z.string()).optional();
const number = z.number().optional();
const numbers = z.array(z.number()).optional();
const flag = z.boolean().optional();

/** How a project is connected to Teamwork. */
const teamworkFields = {
  teamworkProjectId: number,
  teamworkProjectName: text,
  teamworkTasklistId: number,
  teamworkTasklistName: text,
  teamworkDefaultAssigneeId: number,
  teamworkDefaultAssigneeName: text,
  teamworkDefaultAssigneeIds: numbers,
  teamworkDefaultAssigneeNames: texts,
  teamworkDefaultDueDays: z.number().int().min(0).optional(),
  teamworkDefaultWorkflowId: number,
  teamworkDefaultStageId: number,
  teamworkDefaultStageName: text,
  teamworkInProgressStageId: number,
  teamworkInProgressStageName: text,
  teamworkDoneStageId: number,
  teamworkDoneStageName: text,
  teamworkDoneAssigneeIds: numbers,
  teamworkDoneAssigneeNames: texts,
  teamworkEnabled: flag,
  teamworkAssigneesEnabled: flag,
  teamworkTimeLoggingEnabled: flag,
  teamworkStageSyncEnabled: flag,
  teamworkAutoCreateTasksEnabled: flag,
};

/** Settings that the user can change. Add a new one here or to one of the two lists below. */
export const projectSettings = {
  context7Keywords: texts,
  clientDomains: texts,
  clientEmails: texts,
  syncSkerrow: flag,
  pushOnComplete: flag,
  awsEmulator: flag,
};

/** Texts that are removed if the user empties their field. */
export const projectFormTexts = {
  chromeDevtoolsUrl: text,
  claudeBaseDir: text,
  e2eProductionUrl: text,
  e2eCriticalPaths: text,
};

/** Settings that can be removed by setting them to null. */
export const removableProjectSettings = {
  ...projectFormTexts,
  ...teamworkFields,
  githubRepo: text,
  gitlabProject: text,
  cardDefaults: cardDefaultsSchema.optional(),
};

export const projectMetaSchema = z.looseObject({
  ...projectSettings,
  ...removableProjectSettings,
  /** 16 lower-case hex characters, fixed at creation. */
  id: z.string(),
  name: z.string(),
  /** The working folder. Empty for a browse-only project. */
  repoPath: z.string(),
  /**
   * The working folder when a card last had a worktree. It proves that there is a repository, even if the disk isn't
   * connected.
   */
  repositoryAt: text,
  cloudSynced: flag,
  /** The address of the team cloud that the project belongs to. */
  cloudBrain: text,
  /** Defaults to true, because projects from older versions don't have this field. */
  syncSkerrow: z.boolean().default(true),
  syncExtra: texts,
  parentFolderId: z.string().nullish(),
  /** The project's position among the entries of its folder in the sidebar. */
  position: number,
  repoBaseRefs: z.record(z.string(), z.string()).optional(),
  createdAt: z.string(),
  updatedAt: z.string(),
});

/**
 * The name of a project's folder in the data directory. The server identifies projects by it. The compiler refuses a
 * `ProjectId` instead, but accepts any other text.
 */
export type ProjectSlug = string & { readonly projectKey?: "slug" };

/** The page identifies projects by this. `projectSlug` in `server/store/projects/` turns it into the slug. */
export type ProjectId = string & { readonly projectKey?: "id" };

export type ProjectMeta = z.infer<typeof projectMetaSchema> & { id: ProjectId };

/** A folder in the sidebar's tree. */
export interface Folder {
  id: string;
  name: string;
  parentId: string | null;
  position?: number;
  createdAt: string;
  updatedAt: string;
}
