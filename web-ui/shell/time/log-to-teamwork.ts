import { localToUtcDateTime } from "../../../common/time/clock.js";
import { longCall, type RpcInputs, server } from "../../kit/rpc.js";
import { refreshCards } from "../cards/card-lists.js";
import type { TeamworkPlace } from "./teamwork-place.js";

const MAX_DESCRIPTION = 1_500;

export interface TeamworkEntry extends TeamworkPlace {
  projectId: number;
  /** For a task that is made for the time. */
  newTask: { title: string; description: string };
  /** The card that the time belongs to, with the task that it has. */
  card?: { slug: string; cardId: string; ticketId?: number | undefined } | undefined;
  minutes: number;
  description: string;
  /** In local time; without a start the entry belongs to the whole day. */
  date: string;
  startTime: string;
  isBillable: boolean;
  markTaskComplete: boolean;
  /** So that nothing is logged on the card a second time by itself. */
  marksCard: boolean;
  /** The lines of a Focus session's time sheet that the time is made of. */
  focusTime?: { sessionId: string; entryIds: string[] } | undefined;
  /** When the card's time was last logged, as far as the user knows. */
  loggedAt?: string | null;
}

/** Writes time to Teamwork, whether or not the form is still there. `onTask` learns of a new task before anything else can fail. */
export async function logToTeamwork(entry: TeamworkEntry, onTask?: (taskId: number) => void): Promise<void> {
  const { projectId, card, minutes, description, isBillable, marksCard } = entry;
  // The server looks once more. By then there would be a new task.
  if (card && marksCard && entry.task === "new") {
    const { slug, cardId } = card;
    await server.time.assertNotLogged.query({ slug, cardId, loggedAt: entry.loggedAt ?? null }, longCall);
  }
  const ticketId = entry.task === "new" ? await makeTask(entry, onTask) : entry.task;
  const input: RpcInputs["teamwork"]["logTime"] = {
    projectId,
    hours: Math.floor(minutes / 60),
    minutes: minutes % 60,
    description,
    isBillable,
    focusTime: entry.focusTime,
    ...timeOf(entry),
    ...(ticketId === "none"
      ? { markTaskComplete: false }
      : { ticketId, markTaskComplete: entry.markTaskComplete }),
    ...(card && marksCard && { slug: card.slug, cardId: card.cardId, loggedAt: entry.loggedAt ?? null }),
  };
  await server.teamwork.logTime.mutate(input, longCall);
  if (entry.task !== "new" && typeof ticketId === "number") await linkTask(card, ticketId);
}

/** The next try finds the task on the card, and makes no other one. */
async function makeTask(entry: TeamworkEntry, onTask?: (taskId: number) => void): Promise<number> {
  const { projectId, tasklistId, card, newTask } = entry;
  const project = card && (await server.project.get.query({ slug: card.slug }).catch(() => null));
  const list = tasklistId ?? (await server.teamwork.ensureInboxTasklist.mutate({ projectId })).id;
  const { id } = await server.teamwork.createTask.mutate({
    tasklistId: list,
    title: newTask.title,
    description: newTask.description.slice(0, MAX_DESCRIPTION),
    workflowId: project?.teamworkDefaultWorkflowId,
    stageId: project?.teamworkDefaultStageId,
  });
  onTask?.(id);
  await linkTask(card, id);
  return id;
}

/** Time that is logged is logged, whatever the card says. */
async function linkTask(card: TeamworkEntry["card"], teamworkTicketId: number): Promise<void> {
  if (!card || card.ticketId === teamworkTicketId) return;
  const { slug, cardId } = card;
  try {
    await server.board.updateCard.mutate({ slug, cardId, updates: { teamworkTicketId } });
    void refreshCards();
  } catch {
    // Nobody needs the link for the entry.
  }
}

function timeOf({ date, startTime }: Pick<TeamworkEntry, "date" | "startTime">) {
  if (!startTime) return { date: date.replaceAll("-", "") };
  const moment = localToUtcDateTime(date, startTime);
  return { date: moment.date, startTime: moment.time };
}
