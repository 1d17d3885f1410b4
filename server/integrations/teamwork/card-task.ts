import type { CardTaskRequest, MirroredCard } from "../../agents/context.js";
import type { StoreContext } from "../../store/context.js";
import { syncCardToTeamwork } from "./mirror-card.js";

const DEFAULT_DUE_DAYS = 14;

/** Makes a Teamwork task for a card and links the two; null when Teamwork is not set up on this machine. */
export async function createCardTask(
  ctx: Pick<StoreContext, "config" | "getBoardManager">,
  { slug, project, card, waitsForQuota }: CardTaskRequest,
): Promise<MirroredCard | null> {
  const { teamworkDefaultAssigneeIds: ids, teamworkDefaultAssigneeId: id, teamworkTasklistId } = project;
  if (!teamworkTasklistId) return null;
  const task = await syncCardToTeamwork({
    workersUrl: ctx.config.cloud?.workersUrl ?? null,
    slug,
    cardId: card.id,
    cardTitle: card.title,
    cardPrompt: card.prompt,
    tasklistId: teamworkTasklistId,
    assigneeUserIds: ids?.length ? ids : id === undefined ? undefined : [id],
    dueDays: project.teamworkDefaultDueDays ?? DEFAULT_DUE_DAYS,
    workflowId: project.teamworkDefaultWorkflowId,
    stageId: project.teamworkDefaultStageId,
    waitsForQuota,
  });
  if (!task) return null;
  const assignee = project.teamworkDefaultAssigneeNames?.join(", ") || project.teamworkDefaultAssigneeName;
  const linked = await (await ctx.getBoardManager(slug)).updateCard(card.id, {
    teamworkTicketId: task.id,
    teamworkTicketTitle: card.title,
    ...(assignee && { assignee }),
  });
  return { card: linked, task };
}
