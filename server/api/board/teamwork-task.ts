import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { slugOf } from "../../agents/session/card-session.js";
import { syncCardToTeamwork } from "../../integrations/teamwork/mirror-card.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { ServerContext } from "../context.js";
import type { CardPlace } from "./cards.js";
import { assertNotFocusManaged } from "./focus-check.js";

const DEFAULT_DUE_DAYS = 14;

type LinkedProject = ProjectMeta & { teamworkTasklistId: number };

export interface TeamworkTask {
  id: number;
  url: string;
}

export function isLinkedToTeamwork(project: ProjectMeta): project is LinkedProject {
  return Boolean(project.teamworkProjectId && project.teamworkTasklistId);
}

/** Makes a Teamwork task for a card and links the two; null when Teamwork is not set up on this machine. */
export async function mirrorCard(
  ctx: ServerContext,
  slug: string,
  project: LinkedProject,
  card: Readonly<Card>,
  /** For one of many. */
  options: { waitsForQuota?: boolean } = {},
): Promise<{ card: Readonly<Card>; task: TeamworkTask } | null> {
  const { teamworkDefaultAssigneeIds: ids, teamworkDefaultAssigneeId: id } = project;
  const task = await syncCardToTeamwork({
    workersUrl: ctx.config.cloud?.workersUrl ?? null,
    slug,
    cardId: card.id,
    cardTitle: card.title,
    cardPrompt: card.prompt,
    tasklistId: project.teamworkTasklistId,
    assigneeUserIds: ids?.length ? ids : id === undefined ? undefined : [id],
    dueDays: project.teamworkDefaultDueDays ?? DEFAULT_DUE_DAYS,
    workflowId: project.teamworkDefaultWorkflowId,
    stageId: project.teamworkDefaultStageId,
    ...options,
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

/** The same when somebody asks for it. */
export async function mirrorCardByHand(
  ctx: ServerContext,
  { slug: key, cardId }: CardPlace,
): Promise<{ id: number; url: string | null; alreadyLinked: boolean }> {
  await assertNotFocusManaged(ctx, [cardId]);
  const slug = await slugOf(ctx, key);
  const project = await ctx.registry.get(slug);
  if (!project) throw new RpcError("NOT_FOUND", "Project not found");
  if (!isLinkedToTeamwork(project)) {
    throw new RpcError(
      "PRECONDITION_FAILED",
      "Project is not linked to Teamwork. Configure the link in Settings → Projects first.",
    );
  }
  const card = await (await ctx.getBoardManager(slug)).getCard(cardId);
  if (!card) throw new RpcError("NOT_FOUND", "Card not found");
  if (card.teamworkTicketId) return { id: card.teamworkTicketId, url: null, alreadyLinked: true };
  const mirrored = await mirrorCard(ctx, slug, project, card, { waitsForQuota: true });
  if (!mirrored) {
    throw new RpcError(
      "PRECONDITION_FAILED",
      "Teamwork is not configured on this machine. Add credentials in Settings → Connections → Integrations.",
    );
  }
  return { ...mirrored.task, alreadyLinked: false };
}
