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

/** A project's place in the Teamwork service. */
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

/** What a project's settings may change. A new one gets its line here, or in one of the two lists below. */
export const projectSettings = {
  context7Keywords: texts,
  clientDomains: texts,
  clientEmails: texts,
  syncSkerrow: flag,
  pushOnComplete: flag,
  awsEmulator: flag,
};

/** Texts that an empty field removes. */
export const projectFormTexts = {
  chromeDevtoolsUrl: text,
  claudeBaseDir: text,
  e2eProductionUrl: text,
  e2eCriticalPaths: text,
};

/** Settings that null removes. */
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
  /** The working folder; empty for a project that is only browsed. */
  repoPath: z.string(),
  /** The working folder in which a card had a worktree, so there was a repository. */
  repositoryAt: text,
  cloudSynced: flag,
  /** The team cloud's address that the project is bound to. */
  cloudBrain: text,
  /** Projects of older versions don't say. */
  syncSkerrow: z.boolean().default(true),
  syncExtra: texts,
  parentFolderId: z.string().nullish(),
  /** Its place among its siblings. */
  position: number,
  repoBaseRefs: z.record(z.string(), z.string()).optional(),
  createdAt: z.string(),
  updatedAt: z.string(),
});
export type ProjectMeta = z.infer<typeof projectMetaSchema>;

/** A node of the sidebar's tree. */
export interface Folder {
  id: string;
  name: string;
  parentId: string | null;
  position?: number;
  createdAt: string;
  updatedAt: string;
}
