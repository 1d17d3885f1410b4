import { isObject, textOf } from "../../../common/json.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { moveTeamworkTaskToStage } from "./task-changes.js";
import {
  MayBeDoneError,
  parsePersonId,
  postTeamwork,
  readTeamwork,
  type TeamworkSite,
} from "./teamwork-client.js";

export interface NewTeamworkTask {
  tasklistId: number;
  title: string;
  description?: string | undefined;
  assigneeUserIds?: readonly number[] | undefined;
  dueDate?: string | undefined;
  workflowId?: number | undefined;
  stageId?: number | undefined;
}

export interface CreatedTask {
  id: number;
  url: string;
}

/** Creates a task. If it can't be moved to its stage, that is only logged, because the task exists. */
export async function createTeamworkTask(
  site: TeamworkSite,
  task: NewTeamworkTask,
  { waitsForQuota, onStageFailure }: { waitsForQuota?: boolean; onStageFailure(id: number): string },
): Promise<CreatedTask> {
  const { tasklistId, title, description, assigneeUserIds, dueDate, workflowId, stageId } = task;
  const item = {
    content: title,
    ...(description && { description }),
    ...(assigneeUserIds?.length && { "responsible-party-id": assigneeUserIds.join(",") }),
    ...(dueDate && { "due-date": dueDate }),
  };
  const path = `tasklists/${tasklistId}/tasks.json`;
  const since = Date.now();
  const id = await postTeamwork(site, path, { "todo-item": item }, { waitsForQuota }).then(
    (answer) =>
      parsePersonId(answer.id ?? answer["TASK-ID"] ?? answer.taskId) ?? findMade(site, path, title, since),
    async (error: unknown) => {
      const made = error instanceof MayBeDoneError && (await findMade(site, path, title, since));
      if (made) return made;
      throw error;
    },
  );
  // Without its id, nothing can be linked to the task, so this counts as a failure.
  if (!id)
    throw new Error("Teamwork did not say which task it created. Look for it there before you try again.");
  if (workflowId && stageId) {
    await moveTeamworkTaskToStage({ workflowId, stageId, taskId: id }, { waitsForQuota }).catch(
      (error: unknown) => logWarning("teamwork", `${onStageFailure(id)}: ${errorMessage(error)}`),
    );
  }
  return { id, url: taskUrl(site, id) };
}

export const taskUrl = ({ siteUrl }: TeamworkSite, id: number) => `${siteUrl}/#/tasks/${id}`;

/** How far this computer's clock and Teamwork's may differ. */
const CLOCKS_DIFFER_MS = 60_000;

/**
 * Finds a task that Teamwork created although its response got lost. Otherwise the next attempt would create a second
 * one. Null if there is none.
 */
async function findMade(
  site: TeamworkSite,
  path: string,
  title: string,
  since: number,
): Promise<number | null> {
  const answer = await readTeamwork(site, `${path}?pageSize=250`).catch((error: unknown) => {
    const reason = errorMessage(error).replace(/\.$/, "");
    throw new Error(`${reason}. The task may be there already: look in Teamwork before you try again.`);
  });
  const tasks = isObject(answer) && Array.isArray(answer["todo-items"]) ? answer["todo-items"] : [];
  const made = tasks
    .filter(isObject)
    .filter(({ content }) => textOf(content).trim() === title.trim())
    .find((task) => Date.parse(textOf(task["created-on"])) >= since - CLOCKS_DIFFER_MS);
  return made ? parsePersonId(made.id) : null;
}
