import { isObject } from "../../../common/json.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { errorMessage, log, logWarning } from "../../lib/log.js";
import { refusalWords } from "../../lib/refusal-words.js";
import {
  askTeamwork,
  getTeamworkConfig,
  parsePersonId,
  postTeamwork,
  readTeamwork,
  type TeamworkSite,
} from "./teamwork-client.js";

const queue = new KeyedQueue();

/**
 * Runs the changes of a task one after another. Otherwise the first of two quick moves could arrive last, or a change
 * could overwrite the people that another change has just set.
 */
export function changeTask<T>(taskId: number, change: () => Promise<T>): Promise<T> {
  return queue.run(String(taskId), change);
}

/** Never throws. */
export async function markTeamworkTaskComplete(taskId: number): Promise<void> {
  const site = await getTeamworkConfig();
  if (!site) return;
  let failure = "";
  for (const path of [`projects/api/v3/tasks/${taskId}/complete.json`, `tasks/${taskId}/complete.json`]) {
    try {
      const { ok, status, text } = await askTeamwork(site, path, { method: "PUT", json: {} });
      if (ok) log("teamwork", `task ${taskId} marked complete via ${path}`);
      // 409 means that the task was already complete.
      if (ok || status === 409) return;
      failure = `${path}: ${status} ${text.slice(0, 300)}`;
    } catch (error) {
      failure = `${path}: ${errorMessage(error)}`;
    }
  }
  logWarning("teamwork", `mark-complete failed for task ${taskId} on every endpoint: ${failure}`);
}

/** Null if the task is in no workflow, or if it can't be read. */
export async function getTaskWorkflowId(taskId: number): Promise<number | null> {
  try {
    const site = await getTeamworkConfig();
    if (!site) return null;
    const path = `projects/api/v3/tasks/${taskId}.json?include=workflowStages`;
    const { task, included } = Object(await readTeamwork(site, path));
    const { workflowId, workflowStageId } = Object(task);
    if (typeof workflowId === "number" && workflowId > 0) return workflowId;
    const stages: unknown = Object(included).workflowStages;
    const stage = workflowStageId && isObject(stages) ? stages[String(workflowStageId)] : undefined;
    return parsePersonId(Object(stage).workflowId) || null;
  } catch {
    return null;
  }
}

export interface WorkflowStage {
  id: number;
  name: string;
  displayOrder: number;
  color: string | null;
}

/** Returns the stages in the order of Teamwork's response. */
export async function listWorkflowStages(site: TeamworkSite, workflowId: number): Promise<WorkflowStage[]> {
  const answer = await readTeamwork(site, `projects/api/v3/workflows/${workflowId}/stages.json`);
  const stages: unknown = Object(answer).stages;
  return (Array.isArray(stages) ? stages : []).filter(isObject).flatMap((stage) => {
    const { name, displayOrder, color } = stage;
    const id = parsePersonId(stage.id);
    if (id === null) return [];
    return {
      id,
      name: typeof name === "string" ? name : "",
      displayOrder: typeof displayOrder === "number" ? displayOrder : 0,
      color: typeof color === "string" && color ? color : null,
    };
  });
}

const DONE_WORDS = /\b(?:done|closed|completed?|resolved|shipped)\b/i;

/**
 * Returns the stage whose name means finished work, or else the last stage. Null if there is none, or if the stages
 * can't be read.
 */
export async function findDoneStage(workflowId: number): Promise<number | null> {
  try {
    const site = await getTeamworkConfig();
    const stages = site ? await listWorkflowStages(site, workflowId) : [];
    const named = stages.find(({ name }) => DONE_WORDS.test(name));
    const last = stages.reduce<WorkflowStage | undefined>(
      (latest, stage) => (latest && latest.displayOrder >= stage.displayOrder ? latest : stage),
      undefined,
    );
    return (named ?? last)?.id ?? null;
  } catch {
    return null;
  }
}

export async function moveTeamworkTaskToStage(
  { workflowId, stageId, taskId }: { workflowId: number; stageId: number; taskId: number },
  request: { waitsForQuota?: boolean | undefined } = {},
): Promise<void> {
  const site = await getTeamworkConfig();
  if (!site) return;
  const path = `projects/api/v3/workflows/${workflowId}/stages/${stageId}/tasks.json`;
  await postTeamwork(site, path, { taskIds: [taskId] }, request);
}

/** Replaces the people that the task is assigned to. */
export async function setTeamworkTaskAssignees({
  taskId,
  assigneeUserIds,
}: {
  taskId: number;
  assigneeUserIds: readonly number[];
}): Promise<void> {
  const site = await getTeamworkConfig();
  if (!site) return;
  const json = { "todo-item": { "responsible-party-id": assigneeUserIds.join(",") } };
  const { ok, status, text } = await askTeamwork(site, `tasks/${taskId}.json`, { method: "PUT", json });
  if (!ok)
    throw new Error(`Failed to reassign Teamwork task ${taskId}: ${status} ${refusalWords(text)}`.trim());
}
