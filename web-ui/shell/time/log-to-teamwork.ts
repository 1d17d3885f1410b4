import { localToUtcDateTime } from "../../../common/time/clock.js";
import { longCall, type RpcInputs, server } from "../../kit/rpc.js";
import { refreshCards } from "../cards/card-lists.js";
import type { TeamworkTarget } from "./teamwork-target.js";

type Input = RpcInputs["teamwork"]["logTime"];

export interface TeamworkEntry extends TeamworkTarget, Pick<Input, "focusTime" | "loggedAt"> {
  projectId: number;
  /** The title and description of a task that is created for the time. */
  newTask: { title: string; description: string };
  /** The card that the time belongs to. */
  card?: { slug: string; cardId: string } | undefined;
  minutes: number;
  description: string;
  /** The day in local time. Without `startTime`, the entry belongs to the whole day. */
  date: string;
  startTime: string;
  isBillable: boolean;
  markTaskComplete: boolean;
}

/** Logs time to Teamwork, even if the form has been closed. Returns the task that has the time, if any. */
export async function logToTeamwork(entry: TeamworkEntry): Promise<number | undefined> {
  const { projectId, tasklistId, task, newTask, card, minutes, description, isBillable } = entry;
  const { loggedAt, focusTime } = entry;
  const input: Input = {
    projectId,
    hours: Math.floor(minutes / 60),
    minutes: minutes % 60,
    description,
    isBillable,
    ...timeOf(entry),
    ...(typeof task === "number" && { ticketId: task }),
    ...(task === "new" && { newTask: { ...newTask, tasklistId: tasklistId ?? undefined } }),
    markTaskComplete: task !== "none" && entry.markTaskComplete,
    ...card,
    loggedAt,
    focusTime,
  };
  const { ticketId } = await server.teamwork.logTime.mutate(input, longCall);
  if (card) void refreshCards();
  return ticketId;
}

function timeOf({ date, startTime }: Pick<TeamworkEntry, "date" | "startTime">) {
  if (!startTime) return { date: date.replaceAll("-", "") };
  const moment = localToUtcDateTime(date, startTime);
  return { date: moment.date, startTime: moment.time };
}
