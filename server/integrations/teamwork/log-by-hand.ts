import { DONE_COLUMN } from "../../../common/records/columns.js";
import { teamworkTaskOf } from "../../../common/teamwork-task.js";
import type { UnloggedTime } from "../../../common/time/entries.js";
import type { AgentsContext } from "../../agents/context.js";
import type { HoursRecord } from "../../agents/hours-record.js";
import { reportColumnChange } from "../../agents/session/report-column-change.js";
import { inBackground } from "../../lib/in-background.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { LoggedCard } from "../time/send-card-time.js";
import { type LoggedToTeamwork, postTeamworkTimelog, type TimelogInput } from "./log-time.js";
import { createTask, ensureInboxTasklist, getTicketDetail } from "./teamwork-procedures.js";

const MAX_DESCRIPTION = 1_500;

type Context = Pick<
  AgentsContext,
  "registry" | "timeAutoLog" | "getFocusStore" | "getBoardManager" | "teamwork"
>;

export interface TimeByHand extends TimelogInput, LoggedCard {
  /**
   * The lines of a Focus time sheet that add up to this time, as the user saw them. If missing, the time is the card's.
   */
  focusTime?: ({ sessionId: string } & UnloggedTime) | undefined;
  /** The task to create for the time. Without `tasklistId`, it is created in the project's inbox list. */
  newTask?: { title: string; description: string; tasklistId?: number | undefined } | undefined;
}

/** Logs the time of a card or of a Focus session. The card gets linked to the task that the time is logged on. */
export async function logTime(
  ctx: Context,
  input: TimeByHand,
): Promise<LoggedToTeamwork & { ticketId?: number | undefined }> {
  const { slug, cardId, loggedAt, focusTime, newTask, ...entry } = input;
  const card = slug && cardId ? { slug, cardId } : null;
  const send = async (sending: Parameters<typeof postTeamworkTimelog>[1], record: HoursRecord) => {
    const ticketId = newTask ? await findOrCreateTask(ctx, record, input, card) : entry.ticketId;
    return { ticketId, logged: await postTeamworkTimelog({ ...entry, ticketId }, sending) };
  };
  const onFound = async () => {
    if (card) await moveTaskOfDoneCard(ctx, card, entry);
  };
  const hours = { destination: "teamwork", send, onFound } as const;
  const sent = focusTime
    ? ctx.timeAutoLog.logHours((await ctx.getFocusStore()).hours(focusTime.sessionId, focusTime), hours)
    : card && ctx.timeAutoLog.logByHand(card.slug, card.cardId, { ...hours, loggedAt });
  if (!sent) throw new RpcError("BAD_REQUEST", "Time is logged for a card, or for a session in Focus.");
  const { ticketId, logged } = await sent;
  if (card && ticketId) {
    await linkTask(ctx, card, ticketId);
    await moveTaskOfDoneCard(ctx, card, entry);
  }
  return { ...logged, ticketId };
}

type LinkedCard = { slug: string; cardId: string };

/**
 * Moves the task of a card that is already in Done. The task was linked after the card's move, so nothing else moves
 * it.
 */
async function moveTaskOfDoneCard(
  ctx: Context,
  { slug, cardId }: LinkedCard,
  { markTaskComplete }: Pick<TimelogInput, "markTaskComplete">,
): Promise<void> {
  if (!markTaskComplete) return;
  const board = await ctx.getBoardManager(slug).catch(() => null);
  const card = await board?.getCard(cardId).catch(() => null);
  if (card?.columnId !== DONE_COLUMN) return;
  inBackground("teamwork-sync", `column of ${cardId}`, reportColumnChange(ctx, slug, card, DONE_COLUMN));
}

/** Returns the task for the time. Reuses the task of an earlier attempt whose time entry failed. */
async function findOrCreateTask(
  ctx: Context,
  record: HoursRecord,
  { projectId, newTask }: TimeByHand,
  card: LinkedCard | null,
): Promise<number> {
  if (!projectId || !newTask) throw new RpcError("BAD_REQUEST", "A new task needs a project.");
  const { task } = await record.read();
  if (task?.projectId === projectId) return task.id;
  const { title, description } = newTask;
  const project = card && (await ctx.registry.get(card.slug).catch(() => null));
  const { id } = await createTask({
    tasklistId: newTask.tasklistId ?? (await ensureInboxTasklist({ projectId })).id,
    title,
    description: description.slice(0, MAX_DESCRIPTION),
    workflowId: project?.teamworkDefaultWorkflowId,
    stageId: project?.teamworkDefaultStageId,
  });
  await record.keepTask({ id, projectId });
  if (card) await linkTask(ctx, card, id, title);
  return id;
}

/**
 * Links a card to its task. Failures are only logged, because the task or the time has already been saved in Teamwork.
 */
async function linkTask(
  ctx: Context,
  { slug, cardId }: LinkedCard,
  teamworkTicketId: number,
  title?: string,
): Promise<void> {
  try {
    const board = await ctx.getBoardManager(slug);
    const card = await board.getCard(cardId);
    if (!card || teamworkTaskOf(card) === teamworkTicketId) return;
    const named = title ?? (await getTicketDetail({ ticketId: teamworkTicketId }).catch(() => null))?.title;
    await board.updateCard(cardId, { teamworkTicketId, teamworkTicketTitle: named || undefined });
  } catch (error) {
    logWarning("teamwork", `${slug}/${cardId}: task not noted on the card: ${errorMessage(error)}`);
  }
}
