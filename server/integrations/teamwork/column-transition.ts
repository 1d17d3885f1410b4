/*
 * Carries a card's move between columns over to its Teamwork task. The exported function lets a
 * move through only if the card has a task and Teamwork is configured, and it logs what still goes
 * wrong. followCard then compares the two columns and completes the task, moves it to a stage and
 * reassigns it, in that order and as far as each applies. The helpers look up the workflow and the
 * Done stage if the project's settings don't name them.
 */
import { BACKLOG_COLUMN, DONE_COLUMN, isInProgress, TRASH_COLUMN } from "../../../common/records/columns.js";
import { teamworkTaskOf } from "../../../common/teamwork-task.js";
import type { TeamworkServices } from "../../agents/context.js";
import { errorMessage, log, logWarning } from "../../lib/log.js";
import {
  changeTask,
  findDoneStage,
  getTaskWorkflowId,
  markTeamworkTaskComplete,
  moveTeamworkTaskToStage,
  setTeamworkTaskAssignees,
} from "./task-changes.js";
import { getTeamworkConfig } from "./teamwork-client.js";

type Transition = Parameters<TeamworkServices["applyTeamworkColumnTransition"]>[0];

const TAG = "teamwork-transition";

/**
 * Moves a card's task to another stage if the card was started or completed. In Done, also completes the task, and
 * reassigns it if the project has people for that. Never throws.
 */
export async function applyTeamworkColumnTransition(move: Transition): Promise<void> {
  const taskId = teamworkTaskOf(move.card);
  if (!taskId) return;
  await changeTask(taskId, async () => {
    if (await getTeamworkConfig()) await followCard(move, taskId);
  }).catch((error: unknown) => {
    logWarning(TAG, `card ${move.card.id}: ${errorMessage(error)}`);
  });
}

async function followCard(
  { card, project, fromColumnId, toColumnId }: Transition,
  taskId: number,
): Promise<void> {
  // Turns a failed change into a log line, so that the steps after it still run.
  const attempt = (step: string, change: Promise<void>) =>
    change.catch((error: unknown) => {
      logWarning(TAG, `${step} failed for card ${card.id}: ${errorMessage(error)}`);
    });
  const isDone = toColumnId === DONE_COLUMN;
  // Comes before the lookups below, so the task is completed even if no workflow or stage can be
  // found.
  if (isDone) await attempt("mark-complete", markTeamworkTaskComplete(taskId));

  // Leaving the backlog counts as a start whatever the new column is, except for the trash. A move
  // from the backlog straight to Done also passes, but isDone then picks the Done stage.
  const leavesBacklog =
    fromColumnId === BACKLOG_COLUMN && ![BACKLOG_COLUMN, TRASH_COLUMN].includes(toColumnId);
  const startedStage =
    isInProgress(toColumnId) || leavesBacklog ? project.teamworkInProgressStageId : undefined;
  // Without a stage to move to, the workflow isn't looked up.
  if (isDone || startedStage) {
    const workflowId = project.teamworkDefaultWorkflowId ?? (await discoverWorkflow(taskId));
    const stageId = isDone ? await doneStage(project.teamworkDoneStageId, workflowId, taskId) : startedStage;
    if (workflowId && stageId) {
      log(TAG, `moving task ${taskId} to stage ${stageId} in workflow ${workflowId}`);
      await attempt("stage-move", moveTeamworkTaskToStage({ workflowId, stageId, taskId }));
    }
  }

  const { teamworkDoneAssigneeIds: assigneeUserIds } = project;
  if (isDone && assigneeUserIds?.length) {
    await attempt("reassign", setTeamworkTaskAssignees({ taskId, assigneeUserIds }));
  }
}

async function discoverWorkflow(taskId: number): Promise<number | null> {
  const workflowId = await getTaskWorkflowId(taskId);
  if (workflowId) log(TAG, `auto-discovered workflow ${workflowId} for task ${taskId}`);
  return workflowId;
}

async function doneStage(
  chosen: number | undefined,
  workflowId: number | null,
  taskId: number,
): Promise<number | null> {
  // A stage move needs the workflow's id as well, so even a chosen stage is of no use without it.
  if (!workflowId) {
    log(TAG, `no workflow found for task ${taskId} — skipping stage move`);
    return null;
  }
  const stageId = chosen ?? (await findDoneStage(workflowId));
  if (!stageId) log(TAG, `no Done stage found in workflow ${workflowId} for task ${taskId}`);
  return stageId;
}
