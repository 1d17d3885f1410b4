import { teamworkTaskOf } from "../../../common/teamwork-task.js";
import type { CardTaskRequest, MirroredCard } from "../../agents/context.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import type { StoreContext } from "../../store/context.js";
import { type CreatedTask, taskUrl } from "./create-task.js";
import { syncCardToTeamwork } from "./mirror-card.js";
import { getTeamworkConfig } from "./teamwork-client.js";

const DEFAULT_DUE_DAYS = 14;

type Context = Pick<StoreContext, "config" | "getBoardManager">;

/** Handles one request per card at a time, otherwise two requests could create two tasks. */
const cards = new KeyedQueue();

/**
 * Returns the card's Teamwork task. If there is none, creates one and links it to the card. Null if Teamwork isn't set
 * up on this machine or for the project.
 */
export function createCardTask(ctx: Context, request: CardTaskRequest): Promise<MirroredCard | null> {
  const { slug, card } = request;
  return cards.run(`${slug}/${card.id}`, async () => {
    const now = await (await ctx.getBoardManager(slug)).getCard(card.id);
    const id = now && teamworkTaskOf(now);
    const site = id ? await getTeamworkConfig() : null;
    if (now && id && site) return { card: now, task: { id, url: taskUrl(site, id) } };
    return makeTask(ctx, request);
  });
}

/** Tasks that were created but couldn't be linked to their card yet, by card. */
const unlinked = new Map<string, CreatedTask>();

async function makeTask(
  ctx: Context,
  { slug, project, card, waitsForQuota }: CardTaskRequest,
): Promise<MirroredCard | null> {
  const { teamworkDefaultAssigneeIds: ids, teamworkDefaultAssigneeId: id, teamworkTasklistId } = project;
  if (!teamworkTasklistId) return null;
  const key = `${slug}/${card.id}`;
  const made = unlinked.get(key);
  const task =
    made ??
    (await syncCardToTeamwork({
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
    }));
  if (!task) return null;
  unlinked.set(key, task);
  const assignee = project.teamworkDefaultAssigneeNames?.join(", ") || project.teamworkDefaultAssigneeName;
  const linked = await (await ctx.getBoardManager(slug)).updateCard(card.id, {
    teamworkTicketId: task.id,
    teamworkTicketTitle: card.title,
    ...(assignee && { assignee }),
  });
  unlinked.delete(key);
  return { card: linked, task };
}
