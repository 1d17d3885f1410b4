import { errorMessage, logWarning } from "../../lib/log.js";
import { moveTeamworkTaskToStage } from "./task-changes.js";
import { parsePersonId, postTeamwork, type TeamworkSite } from "./teamwork-client.js";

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

/** A task that is there, though not in its stage, is a success: the failure is only logged. */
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
  const answer = await postTeamwork(site, path, { "todo-item": item }, { waitsForQuota });
  const id = parsePersonId(answer.id ?? answer["TASK-ID"] ?? answer.taskId);
  // Whoever links something to a task without a number loses it.
  if (!id)
    throw new Error("Teamwork did not say which task it made. Look for it there before you try again.");
  if (workflowId && stageId) {
    await moveTeamworkTaskToStage({ workflowId, stageId, taskId: id }, { waitsForQuota }).catch(
      (error: unknown) => logWarning("teamwork", `${onStageFailure(id)}: ${errorMessage(error)}`),
    );
  }
  return { id, url: `${site.siteUrl}/#/tasks/${id}` };
}
