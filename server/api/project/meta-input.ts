import { z } from "zod";
import { cardDefaultsSchema } from "../../../common/records/project.js";

const text = z.string().nullish();
const number = z.number().nullish();
const flag = z.boolean().nullish();
const texts = z.array(z.string()).nullish();
const numbers = z.array(z.number()).nullish();

/** What a project's settings may change. Null removes a field. */
export const metaPatchSchema = z.object({
  context7Keywords: z.array(z.string()).optional(),
  clientDomains: z.array(z.string()).optional(),
  cardDefaults: cardDefaultsSchema.nullish(),
  syncSkerrow: z.boolean().optional(),
  pushOnComplete: z.boolean().optional(),
  awsEmulator: z.boolean().optional(),
  chromeDevtoolsUrl: text,
  claudeBaseDir: text,
  e2eProductionUrl: text,
  e2eCriticalPaths: text,
  githubRepo: text,
  gitlabProject: text,
  teamworkProjectId: number,
  teamworkProjectName: text,
  teamworkTasklistId: number,
  teamworkTasklistName: text,
  teamworkDefaultAssigneeId: number,
  teamworkDefaultAssigneeName: text,
  teamworkDefaultAssigneeIds: numbers,
  teamworkDefaultAssigneeNames: texts,
  teamworkDefaultDueDays: z.number().int().min(0).nullish(),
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
});
